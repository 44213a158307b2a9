#pragma once

#include "tools/virtual-headset/HidSocketDevice.h"
#include "tools/virtual-headset/InterruptibleDevice.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

/// The base of the devices whose firmware can be updated. The mode and the memory outlive the connection, a
/// transfer does not. A derived class speaks one bootloader's protocol, and calls `powerOff` in its
/// destructor. The public operations may be called from any thread but the device's own.
class UpdatableDevice : public InterruptibleDevice {
public:
    enum class Mode { Firmware, Loader };

    ~UpdatableDevice() override;

    void plug() override;
    void unplug() override;
    std::vector<Command> commands() override;

    Mode mode() const;
    Bytes image() const override;
    /// The output and feature reports that the product has written, over all connections.
    std::vector<Bytes> reports() const;

    /// These count the same reports.
    void dropOutAt(size_t number, bool isObeyed = false) override;
    void atReport(size_t number, std::function<void()> action) override;

    /// These take effect at its next connection and at its next restart.
    void setSerialNumber(std::string number);
    void setRestartTime(std::chrono::milliseconds time);
    void setLocation(uint32_t location);

protected:
    using Status = HidSocketDevice::Status;
    using Request = HidSocketDevice::Request;

    explicit UpdatableDevice(PlayOptions options);
    /// Unplugs the device for good. None of the following four is called afterwards.
    void powerOff();

    // These four run under `m_mutex`.
    /// The location should be the same in both modes.
    virtual HidSocketDevice::Description describe(Mode mode) const = 0;
    virtual Status handle(Request request, Bytes& report) = 0;
    /// A new connection begins.
    virtual void forgetTransfer() = 0;
    /// Whether this output or feature report is one of `reports`.
    virtual bool isCounted(const Bytes&) const { return true; }

    // Call these under `m_mutex`.
    void sendInput(const Bytes& report);
    /// Does the step once the device has worked on it for `duration`, in real time. The steps are done in the
    /// order of these calls, and a new connection forgets those that are left.
    void work(std::chrono::milliseconds duration, std::function<void()> step);
    /// Answers the current request, leaves the bus and comes back in this mode.
    void restartIn(Mode mode);
    void say(const std::string& sentence) const;
    /// Keeps the image, whose first two bytes are its version. False when it is shorter.
    bool install(const Bytes& image);
    /// Both have the same location.
    HidSocketDevice::Description describeFirmware(Bytes descriptor) const;
    HidSocketDevice::Description describeLoader(uint16_t productId, Bytes descriptor) const;

    static Status statusOf(bool isDone) { return isDone ? HidSocketDevice::Done : HidSocketDevice::Failed; }

    const PlayOptions m_options;
    mutable std::recursive_mutex m_mutex; ///< guards all data, also that of the derived class
    Bytes m_image;
    uint16_t m_version = 0x0100;

private:
    struct Step {
        std::chrono::steady_clock::time_point end;
        std::function<void()> action;
    };

    Status onRequest(Request request, Bytes& report);
    void connect();
    void disconnect();
    void runRestarts();
    void runSteps();
    void sayState() const;

    Mode m_mode = Mode::Firmware;
    bool m_isPlugged = false;
    bool m_mustLeave = false; ///< the connection is dead, and waits to be closed
    bool m_isOff = false;
    std::unique_ptr<HidSocketDevice> m_connection;
    std::vector<Bytes> m_reports;
    size_t m_dropOutAt = 0;
    bool m_isLastObeyed = false;
    std::string m_serialNumber = "UPD0001";
    std::chrono::milliseconds m_restartTime{50};
    uint32_t m_location = 0x01600000;
    size_t m_actionAt = 0;
    std::function<void()> m_action;
    std::deque<Step> m_steps;

    std::mutex m_plugMutex; ///< held while the connection changes; taken before `m_mutex`
    std::condition_variable_any m_changed;
    std::thread m_restarter;
    std::thread m_worker;
};
