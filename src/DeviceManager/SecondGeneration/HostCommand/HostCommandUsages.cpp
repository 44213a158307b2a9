#include "DeviceManager/SecondGeneration/HostCommand/HostCommandUsages.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "DeviceManager/Common/OutputReports.h"
#include "DeviceManager/Common/SharedByDevice.h"

#include <functional>

namespace {

constexpr uint16_t kPage = kSecondGenerationPage;

IDeviceAttributes* attributesOf(IDevice* device) {
    IDeviceAttributes* attributes = nullptr;
    device->getDeviceAttributes(&attributes);
    return attributes;
}

} // namespace

HostCommandUsages::HostCommandUsages(IDevice* device)
    : m_attributes(attributesOf(device)), m_features(device, kPage), m_reports(m_attributes, kPage),
      m_outputReports(sharedByDevice<OutputReports>(device)) {
    initOutputReportBuffers();
}

bool HostCommandUsages::hasAttributes() const {
    if (!m_attributes) LOG_ERROR("DeviceAttributes are not initialized");
    return m_attributes != nullptr;
}

bool HostCommandUsages::hasButton(uint16_t usage, ReportType kind) const {
    return m_attributes && m_attributes->HasBtnUsage(kPage, usage, kind);
}

bool HostCommandUsages::hasValue(uint16_t usage, ReportType kind) const {
    return m_attributes && m_attributes->HasValUsage(kPage, usage, kind);
}

// --- Feature and input reports ----------------------------------------------------------------------------

DMResult HostCommandUsages::getFeatureUsage(uint16_t usage, bool& on) const {
    return DM_xcptnet([&] { return m_features.readButton(usage, on); });
}

DMResult HostCommandUsages::setFeatureUsage(uint16_t usage, bool on) const {
    return DM_xcptnet([&] { return m_features.writeButton(usage, on); });
}

DMResult HostCommandUsages::getFeatureValue(uint16_t usage, uint32_t& value) const {
    return DM_xcptnet([&] { return m_features.readValue(usage, value); });
}

DMResult HostCommandUsages::setFeatureValue(uint16_t usage, uint32_t value) const {
    return DM_xcptnet([&] { return m_features.writeValue(usage, value); });
}

DMResult HostCommandUsages::getInputUsage(uint16_t usage, bool& on) const {
    return DM_xcptnet([&] { return m_reports.readInputButton(usage, on); });
}

DMResult HostCommandUsages::getInputValue(uint16_t usage, uint32_t& value) const {
    return DM_xcptnet([&] { return m_reports.readInputValue(usage, value); });
}

// --- Output reports ---------------------------------------------------------------------------------------

void HostCommandUsages::initOutputReportBuffers() {
    FUNCLOG;
    m_hasBuffers = hasAttributes();
}

void HostCommandUsages::cleanupOutputReportUsages() {
    m_hasBuffers = false;
    m_outputReports->forget();
}

DMResult HostCommandUsages::writeOutput(uint16_t usage, bool keep,
                                        const std::function<DMResult(IDeviceUsage&)>& change) const {
    return DM_xcptnet([&] {
        const VendorReports::Report report = m_reports.make(ReportTypeOutput);
        if (!report) return DM_RESULT_FAIL;
        uint8_t id = 0;
        if (const DMResult result = report->GetReportID(kPage, usage, id)) return result;
        return m_outputReports->write(
            *report, id, keep, [&] { return change(*report); }, [&] { return report->WriteReport(); });
    });
}

DMResult HostCommandUsages::setOutputValue(uint16_t usage, int32_t value) const {
    return writeOutput(usage, false, [&](IDeviceUsage& report) {
        return report.SetOutputValue(kPage, usage, static_cast<uint32_t>(value));
    });
}

DMResult HostCommandUsages::writeButtons(const std::vector<uint16_t>& usages, bool on, bool keep) const {
    if (!hasAttributes()) return DM_RESULT_NOT_FOUND;
    return writeOutput(usages.front(), keep, [&](IDeviceUsage& report) {
        if (!m_hasBuffers) return DM_RESULT_FAIL;
        for (const uint16_t usage : usages)
            report.SetOutputUsage(kPage, usage, on);
        return DM_RESULT_SUCCESS;
    });
}

DMResult HostCommandUsages::setOutputUsages(const std::vector<uint16_t>& usages, bool on) const {
    return usages.empty() ? DM_RESULT_ILLEGAL_ARGUMENT : writeButtons(usages, on, true);
}

DMResult HostCommandUsages::changeOutputValue(uint16_t usage,
                                              const std::function<uint32_t(uint32_t)>& change) const {
    const auto lock = m_features.lock();
    uint32_t value = 0;
    if (const DMResult result = getFeatureValue(usage, value)) return result;
    return setOutputValue(usage, static_cast<int32_t>(change(value)));
}

// --- With a look at the descriptor first ------------------------------------------------------------------

DMResult HostCommandUsages::check(bool declared, DMResult missing) const {
    if (!hasAttributes()) return DM_RESULT_FAIL;
    return declared ? DM_RESULT_SUCCESS : missing;
}

DMResult HostCommandUsages::readButton(uint16_t usage, bool& on, DMResult missing) const {
    if (const DMResult result = check(hasButton(usage, ReportTypeFeature), missing)) return result;
    return getFeatureUsage(usage, on);
}

DMResult HostCommandUsages::writeButton(uint16_t usage, bool on, DMResult missing) const {
    if (const DMResult result = check(hasButton(usage, ReportTypeFeature), missing)) return result;
    return setFeatureUsage(usage, on);
}

DMResult HostCommandUsages::readValue(uint16_t usage, uint32_t& value) const {
    if (const DMResult result = check(hasValue(usage, ReportTypeFeature))) return result;
    return getFeatureValue(usage, value);
}

DMResult HostCommandUsages::sendValue(uint16_t usage, int32_t value, DMResult missing) const {
    if (const DMResult result = check(hasValue(usage, ReportTypeOutput), missing)) return result;
    return setOutputValue(usage, value);
}

DMResult HostCommandUsages::sendButton(uint16_t usage, bool on) const {
    if (const DMResult result = check(hasButton(usage, ReportTypeOutput))) return result;
    return setOutputUsage(usage, on);
}

HostCommandUsages::Pulse HostCommandUsages::pulse(uint16_t usage, DMResult missing) const {
    DMResult pressed = check(hasButton(usage, ReportTypeOutput), missing);
    if (pressed == DM_RESULT_SUCCESS) pressed = writeButtons({usage}, true, false);
    return {pressed, pressed == DM_RESULT_SUCCESS ? setOutputUsage(usage, false) : pressed};
}

bool HostCommandUsages::isSet(uint16_t usage) const {
    bool on = false;
    return hasButton(usage, ReportTypeFeature) && getFeatureUsage(usage, on) == DM_RESULT_SUCCESS && on;
}
