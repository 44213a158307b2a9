#include "DeviceManager/HID/HIDAL_Device.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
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

using namespace std::chrono_literals;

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
    m_questions.Stop();
    const std::lock_guard noRequest(m_requestMutex);
    detach();
    valid = false;
    parser->device = nullptr;
}

int HIDAL_Device::run(const Request& request, DeviceSilence::Report& report) {
    std::unique_lock oneAtATime(m_requestMutex);
    const std::shared_ptr<Platform::HidDevice> device = attached();
    if (!device) return ENODEV;
    const int error = silence()->run(
        [device, request](DeviceSilence::Report& bytes) { return request(*device, bytes); }, report);
    oneAtATime.unlock();
    noteSilence();
    return error;
}

int HIDAL_Device::write(Write operation, const uint8_t* report, size_t length) {
    DeviceSilence::Report copy(report, report + length);
    const int error = run(
        [operation](Platform::HidDevice& device, DeviceSilence::Report& bytes) {
            return (device.*operation)(bytes.data(), bytes.size());
        },
        copy);
    if (length > 0) noteRefusal({Refused::Write, report[0]}, error);
    return error;
}

void HIDAL_Device::noteRefusal(const RefusedReport& report, int error) {
    constexpr int kMostInARow = 10; // a device may refuse some report for good
    if (hidal_is_patient()) return; // a firmware update repeats its own reports
    std::unique_lock lock(m_mutex);
    if (error == 0) m_refusals.erase(report);
    if (error == 0 || error == ENODEV || error == ETIMEDOUT || error == DeviceSilence::kSilent) return;
    if (++m_refusals[report] > kMostInARow) return;
    lock.unlock();
    m_hasRefused = true;
    watch();
}

int HIDAL_Device::read(Read operation, uint8_t* buffer, size_t length, size_t& received) {
    const auto request = [operation](Platform::HidDevice& device, DeviceSilence::Report& bytes) {
        size_t count = 0;
        const int error = (device.*operation)(bytes.data(), bytes.size(), count);
        bytes.resize(std::min(count, bytes.size()));
        return error;
    };
    DeviceSilence::Report copy(buffer, buffer + length);
    const int error = run(request, copy);
    // Who changes a report reads it first, so that change is missing now.
    if (length > 0) noteRefusal({Refused::Read, buffer[0]}, error);
    if (error) return error;
    std::ranges::copy(copy, buffer);
    received = copy.size();
    return 0;
}

void HIDAL_Device::noteSilence() {
    const bool isSilent = silence()->isSilent();
    if (m_wasSilent.exchange(isSilent) == isSilent) return;
    if (!isSilent) return onAnswersAgain();
    watch();
}

void HIDAL_Device::watch() {
    constexpr std::chrono::milliseconds kInterval = 1s;
    m_questions.StartPeriodically([this] { lookAfter(); }, kInterval.count());
}

void HIDAL_Device::lookAfter() {
    if (m_wasSilent) return askWhetherItAnswers();
    if (m_hasRefused.exchange(false)) onAnswersAgain();
}

/// Reads a feature report, which changes nothing, or an input report where the device has none.
void HIDAL_Device::askWhetherItAnswers() {
    const auto descriptor = parser->parser();
    if (!descriptor) return;
    std::vector<ButtonCap> buttons;
    std::vector<ValueCap> values;
    const auto ask = [&](ReportType type, Read operation) {
        descriptor->getDeviceButtonCaps(type, buttons);
        descriptor->getDeviceValueCaps(type, values);
        if (buttons.empty() && values.empty()) return false;
        std::vector<uint8_t> report(64);
        report[0] = buttons.empty() ? values.front().ReportID : buttons.front().ReportID;
        size_t received = 0;
        read(operation, report.data(), report.size(), received);
        return true;
    };
    if (!ask(ReportTypeFeature, &Platform::HidDevice::getFeatureReport))
        ask(ReportTypeInput, &Platform::HidDevice::getInputReport);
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
