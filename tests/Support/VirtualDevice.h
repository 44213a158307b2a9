#pragma once

#include "tools/virtual-headset/DescriptorBuilder.h"
#include "tools/virtual-headset/HidSocketDevice.h"

#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// Lets the HID bus of this process listen for virtual devices. Make one before `hidal_init` (so before the
/// device manager) and keep it until after `hidal_deinit`.
class VirtualBus {
public:
    VirtualBus();
    ~VirtualBus();
    VirtualBus(const VirtualBus&) = delete;
    VirtualBus& operator=(const VirtualBus&) = delete;

    /// Tells the bus that the computer is about to sleep (`'S'`) or has woken (`'W'`).
    static void power(char event);
    /// Calls `plug` until it no longer throws, for as long as `eventually` waits.
    static void whenListening(const std::function<void()>& plug);
    /// The path under which the product knows a device whose collection is (`usagePage`, `usage`).
    static std::wstring pathOf(const HidSocketDevice::Description& device, uint16_t usagePage,
                               uint16_t usage);

private:
    std::filesystem::path m_folder;
};

/// A device in the test's own process. It answers feature reads with what was set or written last, records
/// what the product writes, and can be unplugged and plugged again.
///
///     VirtualBus bus;
///     VirtualDevice headset(VirtualDevice::standard());
///     headset.setFeature({3, 0xE5});
///     headset.plug();                            // after hidal_init
///     headset.send({1, 0x01});                   // an input report
///     EXPECT_TRUE(headset.waitForOutput({2, 0x03}));
class VirtualDevice {
public:
    using Report = HidSocketDevice::Report;
    using Description = HidSocketDevice::Description;
    using Request = HidSocketDevice::Request;
    using Status = HidSocketDevice::Status;
    struct Written {
        Request kind; ///< OutputReport or SetFeature
        Report report;
        std::chrono::steady_clock::time_point time;
        Status status; ///< a report that is not `Done` has changed nothing
    };

    /// A first-generation device, 047F:0ABC, page 0xFFA0, usage 3. Lowest bit first:
    ///   input 1: B7, B5            output 2: 8D, 8F, F2, B5
    ///   feature 3: C8 (8 bits)     feature 4: C2 (10 bits)      feature 6: B5
    ///   5: the 64-byte command report (usage 30), input and output
    static Description standard();

    explicit VirtualDevice(Description description) : m_description(std::move(description)) {}
    ~VirtualDevice() { unplug(); }
    VirtualDevice(const VirtualDevice&) = delete;
    VirtualDevice& operator=(const VirtualDevice&) = delete;

    /// Waits up to 5 seconds for the bus. The product hears of the device some 800 ms later.
    void plug();
    void unplug() { m_device.reset(); }
    void send(const Report& input) { m_device->sendInput(input); }

    /// The device's path text, when the descriptor's collection is (`usagePage`, `usage`).
    std::wstring path(uint16_t usagePage = 0xFFA0, uint16_t usage = 3) const;

    /// What a read of this feature report gives (report id first), until the product writes it.
    void setFeature(const Report& report) { store(HidSocketDevice::GetFeature, report); }
    /// What a direct read of this input report gives. Only few devices are asked so.
    void setInput(const Report& report) { store(HidSocketDevice::GetInputReport, report); }
    /// These run after each write and each read, on the thread that answers it. Set them before `plug`.
    std::function<void(const Report&)> whenWritten;
    std::function<void(const Report&)> whenRead;
    /// How all later requests of that kind end; a refused write is recorded, but changes no feature.
    void answerWith(Request kind, Status status);
    /// How the next requests of that kind for one report end.
    void spoil(Request kind, uint8_t reportId, Status status, int times = 1);
    /// Answers nothing for so long, in real time, and then the request that waits and all later ones.
    void beBusyFor(std::chrono::milliseconds time);

    /// Everything written to the device since the start or the last `forget`, in order.
    std::vector<Written> written() const;
    void forget();
    /// Waits until the device has received this report; `report` may be only its first bytes.
    bool waitForOutput(const Report& report) { return waitForReport(HidSocketDevice::OutputReport, report); }
    bool waitForFeature(const Report& report) { return waitForReport(HidSocketDevice::SetFeature, report); }
    /// Waits until `number` reports have been written.
    bool waitForCount(size_t number);

private:
    bool waitFor(const std::function<bool()>& done);

    bool waitForReport(Request kind, const Report& start);

    void store(Request kind, const Report& report);

    Status answer(Request request, Report& report);
    Status nextStatus(Request request, uint8_t id);
    Status record(Request request, Report& report);

    const Description m_description;
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::map<std::pair<Request, uint8_t>, Report> m_readable;
    std::map<Request, Status> m_status;
    struct Spoilt {
        Status status;
        int times;
    };
    std::map<std::pair<Request, uint8_t>, Spoilt> m_spoilt;
    std::chrono::steady_clock::time_point m_busyUntil;
    std::vector<Written> m_written;
    std::unique_ptr<HidSocketDevice> m_device;
};
