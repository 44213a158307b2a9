#include "tests/Support/VirtualDevice.h"

#include "tests/Support/Eventually.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <thread>

VirtualBus::VirtualBus() {
    char folder[] = "/tmp/tessel-hid-XXXXXX";
    if (!::mkdtemp(folder)) throw std::runtime_error("no temporary folder");
    m_folder = folder;
    ::setenv("TESSEL_HID_SOCKET", (m_folder / "bus").c_str(), 1);
}

VirtualBus::~VirtualBus() {
    ::unsetenv("TESSEL_HID_SOCKET");
    std::error_code ignored;
    std::filesystem::remove_all(m_folder, ignored);
}

void VirtualBus::power(char event) {
    static constexpr char hello[] = "{\"power\": true}";
    const int socket = HidSocketDevice::connectTo(std::getenv("TESSEL_HID_SOCKET"));
    (void)!::send(socket, hello, sizeof(hello) - 1, MSG_NOSIGNAL);
    (void)!::send(socket, &event, 1, MSG_NOSIGNAL);
    ::close(socket);
}

void VirtualBus::whenListening(const std::function<void()>& plug) {
    const bool isPlugged = eventually([&] {
        try {
            plug();
            return true;
        } catch (const std::exception&) {
            return false;
        }
    });
    if (!isPlugged) plug(); // so that its exception tells why
}

std::wstring VirtualBus::pathOf(const HidSocketDevice::Description& device, uint16_t usagePage,
                                uint16_t usage) {
    char text[128];
    std::snprintf(text, sizeof(text), "HID_Device:vid_%04x_pid_%04x_lid_%x_pu_%02d_pup_%02d", device.vendorId,
                  device.productId, device.locationId, usage, usagePage);
    return {text, text + std::strlen(text)};
}

VirtualDevice::Description VirtualDevice::standard() {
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

void VirtualDevice::plug() {
    VirtualBus::whenListening([this] {
        m_device = std::make_unique<HidSocketDevice>(
            std::getenv("TESSEL_HID_SOCKET"), m_description,
            [this](Request request, Report& report) { return answer(request, report); });
    });
}

std::wstring VirtualDevice::path(uint16_t usagePage, uint16_t usage) const {
    return VirtualBus::pathOf(m_description, usagePage, usage);
}

void VirtualDevice::answerWith(Request kind, Status status) {
    const std::lock_guard lock(m_mutex);
    m_status[kind] = status;
}

void VirtualDevice::spoil(Request kind, uint8_t reportId, Status status, int times) {
    const std::lock_guard lock(m_mutex);
    m_spoilt[{kind, reportId}] = {status, times};
}

void VirtualDevice::beBusyFor(std::chrono::milliseconds time) {
    const std::lock_guard lock(m_mutex);
    m_busyUntil = std::chrono::steady_clock::now() + time;
}

std::vector<VirtualDevice::Written> VirtualDevice::written() const {
    const std::lock_guard lock(m_mutex);
    return m_written;
}

void VirtualDevice::forget() {
    const std::lock_guard lock(m_mutex);
    m_written.clear();
}

bool VirtualDevice::waitForCount(size_t number) {
    return waitFor([&] { return m_written.size() >= number; });
}

bool VirtualDevice::waitFor(const std::function<bool()>& done) {
    std::unique_lock lock(m_mutex);
    return m_changed.wait_for(lock, kWaitLimit, done);
}

bool VirtualDevice::waitForReport(Request kind, const Report& start) {
    return waitFor([&] {
        for (const Written& written : m_written)
            if (written.kind == kind && written.report.size() >= start.size() &&
                std::equal(start.begin(), start.end(), written.report.begin()))
                return true;
        return false;
    });
}

void VirtualDevice::store(Request kind, const Report& report) {
    const std::lock_guard lock(m_mutex);
    m_readable[{kind, report.at(0)}] = report;
}

VirtualDevice::Status VirtualDevice::nextStatus(Request request, uint8_t id) {
    const auto spoilt = m_spoilt.find({request, id});
    if (spoilt != m_spoilt.end() && spoilt->second.times-- > 0) return spoilt->second.status;
    const auto forced = m_status.find(request);
    return forced == m_status.end() ? HidSocketDevice::Done : forced->second;
}

VirtualDevice::Status VirtualDevice::answer(Request request, Report& report) {
    const bool isWrite = request == HidSocketDevice::OutputReport || request == HidSocketDevice::SetFeature;
    const Status status = record(request, report);
    const auto& then = isWrite ? whenWritten : whenRead;
    if (status == HidSocketDevice::Done && then) then(report);
    return status;
}

VirtualDevice::Status VirtualDevice::record(Request request, Report& report) {
    std::unique_lock lock(m_mutex);
    const auto busyUntil = m_busyUntil;
    lock.unlock();
    std::this_thread::sleep_until(busyUntil);
    lock.lock();
    const uint8_t id = report.empty() ? 0 : report[0];
    const Status status = nextStatus(request, id);
    if (request == HidSocketDevice::GetFeature || request == HidSocketDevice::GetInputReport) {
        const auto known = m_readable.find({request, id});
        if (status != HidSocketDevice::Done) return status;
        if (known == m_readable.end()) return HidSocketDevice::Failed;
        report = known->second;
        return status;
    }
    m_written.push_back({request, report, std::chrono::steady_clock::now(), status});
    if (request == HidSocketDevice::SetFeature && status == HidSocketDevice::Done)
        m_readable[{HidSocketDevice::GetFeature, id}] = report;
    m_changed.notify_all();
    return status;
}
