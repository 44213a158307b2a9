#include "tools/virtual-headset/CsrHidDevice.h"

#include "tools/virtual-headset/WqReports.h"

#include <string>
#include <utility>

namespace {

using enum DescriptorBuilder::Kind;

constexpr uint8_t kLoaderReport = 0x01;
constexpr size_t kLoaderReportBytes = 64;
constexpr uint8_t kCommandReport = 0x10;
constexpr uint8_t kOldSwitchReport = 0x11;
constexpr uint8_t kCopyStateReport = 0x12;
constexpr uint8_t kCopyEndReport = 0x13;
enum CommandBit : uint8_t { Switch = 1, StartCopy = 2, Reset = 4 };

} // namespace

HidSocketDevice::Description CsrHidDevice::describe(Mode mode) const {
    if (mode == Mode::Loader)
        return describeLoader(0xFFFE, DescriptorBuilder(0xFF00, 1)
                                          .buttons(Input, kLoaderReport, {2})
                                          .value(Output, kLoaderReport, 1, 8, kLoaderReportBytes - 1)
                                          .build());
    DescriptorBuilder builder(m_usagePage, 3);
    if (m_wq) VirtualWq::addWqReports(builder);
    return describeFirmware(builder.page(0xFFA0)
                                .buttons(Output, kOldSwitchReport, {0x57})
                                .buttons(Feature, kOldSwitchReport, {0x08}) // it can be updated
                                .page(0xFFA2)
                                .buttons(Output, kCommandReport, {0x97, 0x9A, 0x9B})
                                .buttons(Feature, kCopyStateReport, {0x97, 0x96})
                                .buttons(Input, kCopyEndReport, {0x95})
                                .build());
}

CsrHidDevice::Status CsrHidDevice::handle(Request request, Bytes& report) {
    const bool isOutput = request == HidSocketDevice::OutputReport && report.size() >= 2;
    if (mode() == Mode::Loader) return statusOf(isOutput && load(report));
    if (isOutput) obey(report);
    if (request != HidSocketDevice::GetFeature) return statusOf(isOutput);
    const bool fails = m_copy == Copy::Fails || m_copy == Copy::FailsLater;
    report = {kCopyStateReport, static_cast<uint8_t>((m_isCopyDue ? 1 : 0) | (fails ? 2 : 0))};
    const int ignored = m_copy == (m_isCopyDue ? Copy::FailsLater : Copy::TellsLater) ? 1
                        : m_copy == Copy::AsksLater && m_isCopyDue                    ? 4
                                                                                      : 0;
    const bool isTooEarly = m_ignoredQuestions < ignored;
    if (isTooEarly) ++m_ignoredQuestions;
    return statusOf(m_copy != Copy::CannotBeAsked && !isTooEarly);
}

void CsrHidDevice::oweCopy() {
    const std::lock_guard lock(m_mutex);
    m_isCopyDue = true;
}

VirtualWq::WqResponder& CsrHidDevice::speakWq(VirtualWq::Node node) {
    m_wq.emplace([this](const Bytes& report) { sendInput(report); }, [](const std::string&) {});
    m_wq->add(VirtualWq::kRoot, std::move(node));
    return *m_wq;
}

bool CsrHidDevice::isCounted(const Bytes& report) const {
    return report.empty() ||
           (report[0] != VirtualWq::WqResponder::kReportId && report[0] != VirtualWq::kSignOnReport);
}

void CsrHidDevice::obey(const Bytes& report) {
    if (m_wq && report[0] == VirtualWq::WqResponder::kReportId) m_wq->take(report);
    if (!isCounted(report)) return;
    if (report[1] & Switch) return restartIn(Mode::Loader);
    if (report[0] != kCommandReport) return;
    if (report[1] & Reset) return restartIn(Mode::Firmware);
    if (!(report[1] & StartCopy) || m_copy == Copy::NeverEnds) return;
    m_isCopyDue = m_copy == Copy::Fails || m_copy == Copy::FailsLater;
    sendInput({kCopyEndReport, 1});
}

bool CsrHidDevice::load(const Bytes& report) {
    if (report.size() != kLoaderReportBytes || 3u + report[2] > report.size()) return false;
    switch (report[1]) {
    case 'B':
        m_image.clear();
        m_transfer.emplace();
        return true;
    case 'D':
        if (m_transfer)
            m_transfer->insert(m_transfer->end(), report.data() + 3, report.data() + 3 + report[2]);
        return m_transfer.has_value();
    case 'E':
        m_isCopyDue = m_copy != Copy::NotNeeded && m_copy != Copy::CannotBeAsked;
        return m_transfer && install(*m_transfer);
    case 'R':
        restartIn(m_image.empty() ? Mode::Loader : Mode::Firmware);
        return true;
    default:
        return false;
    }
}
