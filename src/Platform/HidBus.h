#pragma once

#include "Portico/Clock.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// The HID devices of the computer and of the virtual bus.
namespace Platform {

/// What is known of an attached device without opening it.
struct HidDeviceInfo {
    uint64_t number = 0; ///< of this attachment; the same device has a new one each time it is plugged in
    TimePoint since{};   ///< when it was plugged in, or found at the start
    uint16_t vendorId = 0;
    uint16_t productId = 0;
    uint16_t versionNumber = 0;
    uint32_t locationId = 0; ///< tells equal devices apart; see UsbLocation.h
    uint16_t primaryUsagePage = 0;
    uint16_t primaryUsage = 0;
    /// Includes the report id byte where there are ids. It is 0 when the device has no input reports.
    uint16_t maxInputReportSize = 0;
    std::string product; ///< texts are UTF-8 and may be empty
    std::string manufacturer;
    std::string serialNumber;
    std::vector<uint8_t> descriptor; ///< the report descriptor
    bool hasReportIds = false;
    /// Whether this user may open it. One that gets the access later is reported as removed and arrived.
    bool isAccessible = true;

    /// Derives `primaryUsagePage`, `primaryUsage`, `maxInputReportSize` and `hasReportIds` from `descriptor`.
    void readDescriptor();
};

/// One attached device, opened; destroying it closes it. Any thread may call the operations, several at once.
/// Reports begin with the report id, 0 where the device has none. Results are 0 or an errno number: ETIMEDOUT
/// when the device does not respond, EOVERFLOW for an overrun, ENODEV when it is gone, others for a failure.
class HidDevice {
public:
    using InputCallback = std::function<void(const std::vector<uint8_t>& report)>;

    virtual ~HidDevice() = default;
    HidDevice(const HidDevice&) = delete;
    HidDevice& operator=(const HidDevice&) = delete;

    const HidDeviceInfo& info() const { return m_info; }

    virtual int setOutputReport(const uint8_t* report, size_t length) = 0;
    virtual int setFeatureReport(const uint8_t* report, size_t length) = 0;
    /// These read the report whose id is in the buffer's first byte, and store its length in `received`.
    virtual int getFeatureReport(uint8_t* buffer, size_t length, size_t& received) = 0;
    virtual int getInputReport(uint8_t* buffer, size_t length, size_t& received) = 0;
    /// Asks the device itself for its report descriptor, for a system that does not know it.
    /// Returns ENODEV when the device is not ready to be asked yet.
    virtual int requestDescriptor(std::vector<uint8_t>& descriptor);
    /// Makes the device leave and arrive anew.
    virtual int reset();

    /// Receives all later input reports, in order, on the thread that reads them for the whole bus: so it
    /// must be quick, and must ask nothing of a device. A null callback ends the delivery. That does not wait
    /// for a running call, which may still finish later.
    void setInputCallback(InputCallback callback) { m_input->set(std::move(callback)); }

    /// Where the back end delivers the reports; it outlives the device while one is on its way.
    class Input {
    public:
        void set(InputCallback callback);
        void deliver(const std::vector<uint8_t>& report) const;

    private:
        mutable std::mutex m_mutex;
        std::shared_ptr<const InputCallback> m_callback;
    };

protected:
    explicit HidDevice(HidDeviceInfo info) : m_info(std::move(info)) {}

    const std::shared_ptr<Input> m_input = std::make_shared<Input>();

private:
    const HidDeviceInfo m_info;
};

/// Which devices a bus serves; a product id of 0 stands for all of the vendor.
struct HidMatch {
    uint16_t vendorId;
    uint16_t productId;
};

class HidBackEnd;

/// Lists and opens the devices of all back ends and reports those that come and go: hidraw, and the virtual
/// bus when the environment variable TESSEL_HID_SOCKET names its socket. A back end that cannot start is one
/// log line.
class HidBus {
public:
    enum class Event { Arrived, Removed, Sleeping, Woken };
    /// For sleep and wake, which only the virtual bus reports, `device` is empty.
    using EventCallback = std::function<void(Event event, const HidDeviceInfo& device)>;

    /// Devices that are attached already are listed and not reported. The callbacks come one at a time and in
    /// order on one thread named `threadName`. A removal comes after the last input report of that device.
    /// They may take their time: no input report waits for them.
    HidBus(const std::string& threadName, std::vector<HidMatch> matches, EventCallback callback);
    ~HidBus();
    HidBus(const HidBus&) = delete;
    HidBus& operator=(const HidBus&) = delete;

    /// Waits for a running callback; none comes later, and no device is attached any more.
    void stop();

    /// Returns the devices in the order of their arrival. Never waits for a callback.
    std::vector<HidDeviceInfo> devices() const;
    /// Returns null when the device is gone or refuses; the log tells why.
    std::shared_ptr<HidDevice> open(const HidDeviceInfo& device) const;

private:
    class Core;
    const std::shared_ptr<Core> m_core;
    std::vector<std::unique_ptr<HidBackEnd>> m_backEnds;
};

} // namespace Platform
