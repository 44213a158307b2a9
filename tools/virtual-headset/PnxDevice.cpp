#include "tools/virtual-headset/PnxDevice.h"

#include "tools/virtual-headset/DescriptorBuilder.h"

#include <mutex>

namespace {

using enum DescriptorBuilder::Kind;

enum ReportId : uint8_t {
    StatusReport = 1,
    StateReport = 2,
    ReadyReport = 4,
    DataReport = 8,
    ResetReport = 9
};
constexpr uint8_t kSwitchReport = 0x10;
constexpr uint8_t kSensingReport = 0x12;
constexpr size_t kDataReportBytes = 2052;

} // namespace

HidSocketDevice::Description PnxDevice::describe(Mode mode) const {
    if (mode == Mode::Firmware)
        return describeFirmware(DescriptorBuilder(0xFFA0, 3)
                                    .buttons(Input, kSwitchReport, {0x01})
                                    .buttons(Output, kSwitchReport, {0x98})
                                    .buttons(Feature, kSwitchReport, {0x08}) // it can be updated
                                    .buttons(Feature, kSensingReport, {0xD7})
                                    .build());
    DescriptorBuilder descriptor(0xFF00, 1);
    descriptor.value(Output, DataReport, DataReport, 8, kDataReportBytes - 1);
    for (const uint8_t id : {StatusReport, StateReport, ReadyReport, ResetReport})
        descriptor.value(Input, id, id, 8, 4);
    HidSocketDevice::Description loader = describeLoader(0xACED, descriptor.build());
    loader.vendorId = 0x04CC;
    return loader;
}

bool PnxDevice::sensesAudio() const {
    const std::lock_guard lock(m_mutex);
    return m_sensesAudio;
}

bool PnxDevice::isCounted(const Bytes& report) const {
    return report.at(0) != kSensingReport;
}

void PnxDevice::forgetTransfer() {
    m_state = WantsBlock;
    m_transfer.clear();
}

PnxDevice::Status PnxDevice::handle(Request request, Bytes& report) {
    const bool isOutput = request == HidSocketDevice::OutputReport;
    if (mode() == Mode::Firmware) {
        if (report.at(0) == kSensingReport) return handleSensing(request, report);
        if (isOutput && report == Bytes{kSwitchReport, 1}) restartIn(Mode::Loader);
        return statusOf(isOutput);
    }
    if (request != HidSocketDevice::GetInputReport) return statusOf(isOutput && take(report));
    report = answer(report.at(0));
    return HidSocketDevice::Done;
}

PnxDevice::Status PnxDevice::handleSensing(Request request, Bytes& report) {
    if (request == HidSocketDevice::GetFeature)
        report = {kSensingReport, m_sensesAudio};
    else
        m_sensesAudio = report.at(1) & 1;
    return HidSocketDevice::Done;
}

bool PnxDevice::take(const Bytes& report) {
    if (m_state != WantsBlock || report.size() != kDataReportBytes || report[0] != DataReport) return false;
    m_image.clear();
    if (report[1] == 0xFF) {
        m_state = Manifest;
        return m_quirks.result != 0 || m_quirks.staysInLoader || install(m_transfer);
    }
    if (++m_blocks == m_quirks.refusedBlock) return false;
    m_transfer.insert(m_transfer.end(), report.begin() + 4, report.end());
    m_state = Sync;
    return true;
}

PnxDevice::Bytes PnxDevice::answer(uint8_t reportId) {
    if (reportId == ResetReport) restartIn(m_image.empty() ? Mode::Loader : Mode::Firmware);
    if (reportId == StateReport) {
        if (m_state == Busy) m_state = WantsBlock;
        return {reportId, m_quirks.stuckState.value_or(m_state), 0, 0, 0};
    }
    if (reportId == StatusReport && m_state == Sync) m_state = Busy;
    constexpr uint8_t kBusyMilliseconds = 20;
    return {reportId, m_state == Manifest ? m_quirks.result : uint8_t{0}, kBusyMilliseconds, 0, m_state};
}
