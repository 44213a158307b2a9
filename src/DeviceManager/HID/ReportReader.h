#pragma once

#include "Base/SerialQueue.h"
#include "DeviceManager/HID/IReportReader.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

class ReportReader;

/// Hands the input reports of one open device to its readers. This object and its readers may be destroyed in
/// any order.
class HIDAL_ReportReader {
public:
    explicit HIDAL_ReportReader(std::wstring path) : m_path(std::move(path)) {}

    /// Only queues the report at each reader. Only one thread at a time may call it.
    void OnDataReceived(const std::vector<uint8_t>& report);
    void OnAnswersAgain(); ///< Any thread may call it.
    void RegisterListener(ReportReader* listener);
    void UnregisterListener(ReportReader* listener);

private:
    const std::wstring m_path;
    std::mutex m_mutex;
    std::vector<ReportReader*> m_listeners;
};

/// One consumer's reader, with a thread of its own.
class ReportReader : public IReportReader {
public:
    explicit ReportReader(const std::shared_ptr<HIDAL_ReportReader>& source);
    ~ReportReader() override;

    int StartRead(IReportReaderCallback* callback) override;
    void StopRead() override;
    void HearAnswers(IReportReaderCallback* callback) override;

    void OnReportDataReceived(const std::shared_ptr<const ReportDataEventArgs>& args, uint64_t number);
    void OnAnswersAgain();

private:
    /// The queued tasks share this record, so that it outlives a reader that its own callback destroys.
    struct Target {
        std::atomic<IReportReaderCallback*> callback = nullptr;
        std::atomic<IReportReaderCallback*> hearsAnswers = nullptr;
    };
    void waitForCallback(); ///< one that runs on another thread

    const std::weak_ptr<HIDAL_ReportReader> m_source;
    const std::shared_ptr<Target> m_target = std::make_shared<Target>();
    std::unique_ptr<Platform::SerialQueue> m_queue;
};
