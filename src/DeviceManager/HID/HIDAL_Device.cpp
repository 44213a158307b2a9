#include "DeviceManager/HID/HIDAL_Device.h"

#include <cerrno>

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

int HIDAL_Device::request(const std::function<int(Platform::HidDevice&)>& run) {
    const std::lock_guard oneAtATime(m_requestMutex);
    const std::shared_ptr<Platform::HidDevice> device = attached();
    return device ? run(*device) : ENODEV;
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
