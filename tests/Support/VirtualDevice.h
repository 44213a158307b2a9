#pragma once

#include "tools/virtual-headset/DescriptorBuilder.h"
#include "tools/virtual-headset/HidSocketDevice.h"

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

/// Lets the HID bus of this process listen for virtual devices. Make one before `hidal_init` (so before the
/// device manager) and keep it until after `hidal_deinit`.
class VirtualBus {
public:
    VirtualBus() {
        char folder[] = "/tmp/tessel-hid-XXXXXX";
        if (!::mkdtemp(folder)) throw std::runtime_error("no temporary folder");
        m_folder = folder;
        ::setenv("TESSEL_HID_SOCKET", (m_folder / "bus").c_str(), 1);
    }
    ~VirtualBus() {
        ::unsetenv("TESSEL_HID_SOCKET");
        std::error_code ignored;
        std::filesystem::remove_all(m_folder, ignored);
    }
    VirtualBus(const VirtualBus&) = delete;
    VirtualBus& operator=(const VirtualBus&) = delete;

    /// Tells the bus that the computer is about to sleep (`'S'`) or has woken (`'W'`).
    static void power(char event) {
        static constexpr char hello[] = "{\"power\": true}";
        const int socket = HidSocketDevice::connectTo(std::getenv("TESSEL_HID_SOCKET"));
        (void)!::send(socket, hello, sizeof(hello) - 1, MSG_NOSIGNAL);
        (void)!::send(socket, &event, 1, MSG_NOSIGNAL);
        ::close(socket);
    }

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
    };

    /// A first-generation device, 047F:0ABC, page 0xFFA0, usage 3. Lowest bit first:
    ///   input 1: B7, B5            output 2: 8D, 8F, F2, B5
    ///   feature 3: C8 (8 bits)     feature 4: C2 (10 bits)      feature 6: B5
    ///   5: the 64-byte command report (usage 30), input and output
    static Description standard() {
        using B = DescriptorBuilder;
        Description device;
        device.productId = 0x0ABC;
        device.product = "Virtual device";
        device.serialNumber = "D0001";
        device.descriptor = B(0xFFA0, 3)
                                .buttons(B::Input, 1, {0xB7, 0xB5})
                                .buttons(B::Output, 2, {0x8D, 0x8F, 0xF2, 0xB5})
                                .value(B::Feature, 3, 0xC8, 8)
                                .value(B::Feature, 4, 0xC2, 10)
                                .buttons(B::Feature, 6, {0xB5})
                                .value(B::Input, 5, 0x30, 8, 63)
                                .value(B::Output, 5, 0x30, 8, 63)
                                .build();
        return device;
    }

    explicit VirtualDevice(Description description) : m_description(std::move(description)) {}
    ~VirtualDevice() { unplug(); }
    VirtualDevice(const VirtualDevice&) = delete;
    VirtualDevice& operator=(const VirtualDevice&) = delete;

    /// Waits up to 5 seconds for the bus. The product hears of the device some 800 ms later.
    void plug() {
        for (int attempt = 0;; ++attempt) {
            try {
                m_device = std::make_unique<HidSocketDevice>(
                    std::getenv("TESSEL_HID_SOCKET"), m_description,
                    [this](Request request, Report& report) { return answer(request, report); });
                return;
            } catch (const std::exception&) {
                if (attempt == 500) throw;
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            }
        }
    }
    void unplug() { m_device.reset(); }
    void send(const Report& input) { m_device->sendInput(input); }

    /// The device's path text, when the descriptor's collection is (`usagePage`, `usage`).
    std::wstring path(uint16_t usagePage = 0xFFA0, uint16_t usage = 3) const {
        char text[128];
        std::snprintf(text, sizeof(text), "HID_Device:vid_%04x_pid_%04x_lid_%x_pu_%02d_pup_%02d",
                      m_description.vendorId, m_description.productId, m_description.locationId, usage,
                      usagePage);
        return {text, text + std::strlen(text)};
    }

    /// What a read of this feature report gives (report id first), until the product writes it.
    void setFeature(const Report& report) { store(HidSocketDevice::GetFeature, report); }
    /// What a direct read of this input report gives. Only few devices are asked so.
    void setInput(const Report& report) { store(HidSocketDevice::GetInputReport, report); }
    /// How all later requests of that kind end; a refused write is recorded, but changes no feature.
    void answerWith(Request kind, Status status) {
        const std::lock_guard lock(m_mutex);
        m_status[kind] = status;
    }

    /// Everything written to the device since the start or the last `forget`, in order.
    std::vector<Written> written() const {
        const std::lock_guard lock(m_mutex);
        return m_written;
    }
    void forget() {
        const std::lock_guard lock(m_mutex);
        m_written.clear();
    }
    /// Waits until the device has received this report; `report` may be only its first bytes.
    bool waitForOutput(const Report& report) { return waitForReport(HidSocketDevice::OutputReport, report); }
    bool waitForFeature(const Report& report) { return waitForReport(HidSocketDevice::SetFeature, report); }
    /// Waits until `number` reports have been written.
    bool waitForCount(size_t number) {
        return waitFor([&] { return m_written.size() >= number; });
    }

private:
    bool waitFor(const std::function<bool()>& done) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, std::chrono::seconds(10), done);
    }

    bool waitForReport(Request kind, const Report& start) {
        return waitFor([&] {
            for (const Written& written : m_written)
                if (written.kind == kind && written.report.size() >= start.size() &&
                    std::equal(start.begin(), start.end(), written.report.begin()))
                    return true;
            return false;
        });
    }

    void store(Request kind, const Report& report) {
        const std::lock_guard lock(m_mutex);
        m_readable[{kind, report.at(0)}] = report;
    }

    Status answer(Request request, Report& report) {
        const std::lock_guard lock(m_mutex);
        const auto forced = m_status.find(request);
        const Status status = forced == m_status.end() ? HidSocketDevice::Done : forced->second;
        const uint8_t id = report.empty() ? 0 : report[0];
        if (request == HidSocketDevice::GetFeature || request == HidSocketDevice::GetInputReport) {
            const auto known = m_readable.find({request, id});
            if (status != HidSocketDevice::Done) return status;
            if (known == m_readable.end()) return HidSocketDevice::Failed;
            report = known->second;
            return status;
        }
        m_written.push_back({request, report, std::chrono::steady_clock::now()});
        if (request == HidSocketDevice::SetFeature && status == HidSocketDevice::Done)
            m_readable[{HidSocketDevice::GetFeature, id}] = report;
        m_changed.notify_all();
        return status;
    }

    const Description m_description;
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::map<std::pair<Request, uint8_t>, Report> m_readable;
    std::map<Request, Status> m_status;
    std::vector<Written> m_written;
    std::unique_ptr<HidSocketDevice> m_device;
};
