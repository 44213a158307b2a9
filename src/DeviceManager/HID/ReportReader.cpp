#include "DeviceManager/HID/ReportReader.h"

#include "Api/Devices/ReportDataEventArgs.h"
#include "DeviceManager/HID/HidAccess.h"

#include <algorithm>
#include <iterator>

namespace {

std::atomic<uint64_t> s_lastReportNumber = 0;
thread_local uint64_t t_reportNumber = 0;

} // namespace

uint64_t hidal_current_report_number() {
    return t_reportNumber;
}

uint64_t hidal_last_report_number() {
    return s_lastReportNumber;
}

void HIDAL_ReportReader::OnDataReceived(const std::vector<uint8_t>& report) {
    const auto args = std::make_shared<ReportDataEventArgs>();
    args->length = static_cast<uint32_t>(std::min(report.size(), std::size(args->data)));
    std::copy_n(report.begin(), args->length, args->data);
    m_path.copy(args->path, std::size(args->path) - 1);
    const uint64_t number = ++s_lastReportNumber;
    const std::lock_guard lock(m_mutex);
    for (ReportReader* const listener : m_listeners)
        listener->OnReportDataReceived(args, number);
}

void HIDAL_ReportReader::OnAnswersAgain() {
    const std::lock_guard lock(m_mutex);
    for (ReportReader* const listener : m_listeners)
        listener->OnAnswersAgain();
}

void HIDAL_ReportReader::RegisterListener(ReportReader* listener) {
    const std::lock_guard lock(m_mutex);
    m_listeners.push_back(listener);
}

void HIDAL_ReportReader::UnregisterListener(ReportReader* listener) {
    const std::lock_guard lock(m_mutex);
    std::erase(m_listeners, listener);
}

ReportReader::ReportReader(const std::shared_ptr<HIDAL_ReportReader>& source)
    : m_source(source), m_queue(std::make_unique<Platform::SerialQueue>("ReportReader_Thread")) {
    source->RegisterListener(this);
}

ReportReader::~ReportReader() {
    if (const auto source = m_source.lock()) source->UnregisterListener(this);
    ReportReader::StopRead();
    ReportReader::HearAnswers(nullptr);
    endQueue(std::move(m_queue));
}

int ReportReader::StartRead(IReportReaderCallback* callback) {
    m_target->callback = callback;
    return 0;
}

void ReportReader::StopRead() {
    m_target->callback = nullptr;
    waitForCallback();
}

void ReportReader::HearAnswers(IReportReaderCallback* callback) {
    m_target->hearsAnswers = callback;
    if (!callback) waitForCallback();
}

void ReportReader::waitForCallback() {
    m_queue->runAndWait([] {});
}

void ReportReader::OnReportDataReceived(const std::shared_ptr<const ReportDataEventArgs>& args,
                                        uint64_t number) {
    if (!m_target->callback) return; // One that is set later gets only later reports.
    m_queue->post([target = m_target, args, number] {
        IReportReaderCallback* const callback = target->callback;
        if (!callback) return;
        t_reportNumber = number;
        callback->OnReportDataReceived(*args);
    });
}

void ReportReader::OnAnswersAgain() {
    m_queue->post([target = m_target] {
        if (IReportReaderCallback* const callback = target->hearsAnswers) callback->OnAnswersAgain();
    });
}
