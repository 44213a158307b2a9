#include "DeviceManager/HID/HIDAL_Device.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

std::shared_ptr<const hid_parser> HIDAL_Parser::parser() const {
    const std::lock_guard lock(m_mutex);
    return m_parser;
}

void HIDAL_Parser::replace(std::shared_ptr<const hid_parser> parser) {
    const std::lock_guard lock(m_mutex);
    m_parser.swap(parser);
}

HIDAL_Device::HIDAL_Device(std::wstring devicePath, const std::shared_ptr<const hid_parser>& reportParser)
    : path(std::move(devicePath)), parser(std::make_shared<HIDAL_Parser>()) {
    parser->device = this;
    parser->replace(reportParser);
}

std::shared_ptr<Platform::HidDevice> HIDAL_Device::attached() const {
    const std::lock_guard lock(m_mutex);
    return m_attached;
}

void HIDAL_Device::attach(std::shared_ptr<Platform::HidDevice> device) {
    const std::lock_guard lock(m_mutex);
    m_attached.swap(device);
    m_silence = std::make_shared<DeviceSilence>();
}

bool HIDAL_Device::detach(const Platform::HidDevice* only) {
    std::shared_ptr<Platform::HidDevice> former;
    {
        const std::lock_guard lock(m_mutex);
        if (!only || m_attached.get() == only) former.swap(m_attached);
    }
    if (former) former->setInputCallback(nullptr);
    return former != nullptr;
}

void HIDAL_Device::close() {
    const std::lock_guard noRequest(m_requestMutex);
    detach();
    valid = false;
    parser->device = nullptr;
}

int HIDAL_Device::write(Write operation, const uint8_t* report, size_t length) {
    const std::lock_guard oneAtATime(m_requestMutex);
    const std::shared_ptr<Platform::HidDevice> device = attached();
    if (!device) return ENODEV;
    const auto request = [device, operation](DeviceSilence::Report& bytes) {
        return (*device.*operation)(bytes.data(), bytes.size());
    };
    DeviceSilence::Report copy(report, report + length);
    return silence()->run(request, copy);
}

int HIDAL_Device::read(Read operation, uint8_t* buffer, size_t length, size_t& received) {
    const std::lock_guard oneAtATime(m_requestMutex);
    const std::shared_ptr<Platform::HidDevice> device = attached();
    if (!device) return ENODEV;
    const auto request = [device, operation](DeviceSilence::Report& bytes) {
        size_t count = 0;
        const int error = (*device.*operation)(bytes.data(), bytes.size(), count);
        bytes.resize(std::min(count, bytes.size()));
        return error;
    };
    DeviceSilence::Report copy(buffer, buffer + length);
    if (const int error = silence()->run(request, copy)) return error;
    std::ranges::copy(copy, buffer);
    received = copy.size();
    return 0;
}

std::shared_ptr<DeviceSilence> HIDAL_Device::silence() const {
    const std::lock_guard lock(m_mutex);
    return m_silence;
}

void HIDAL_Device::keepReport(const std::vector<uint8_t>& report) {
    const std::lock_guard lock(m_mutex);
    m_lastReports[report[0]] = report;
}

std::vector<uint8_t> HIDAL_Device::lastReport(uint8_t reportId) const {
    const std::lock_guard lock(m_mutex);
    const auto last = m_lastReports.find(reportId);
    return last == m_lastReports.end() ? std::vector<uint8_t>{} : last->second;
}
