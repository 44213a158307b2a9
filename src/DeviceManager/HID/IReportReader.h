#pragma once

struct ReportDataEventArgs;

/// Receives the input reports of one device, one at a time and in the device's order, on the reader's own
/// thread.
class IReportReaderCallback {
public:
    virtual ~IReportReaderCallback() = default;
    virtual void OnReportDataReceived(const ReportDataEventArgs& args) = 0;
    /// The device has let requests run into their time-outs or fail at once, and now answers again; or it has
    /// refused a report. What was written meanwhile is lost, or reaches it late.
    virtual void OnAnswersAgain() {}
};

/// One consumer's handle on the input reports of an open device; get it from `GetReportReader`.
/// It stays silent for good once the device has been closed by everybody; ask for a new one then.
/// `StopRead` and the destructor wait for a running callback, so never call them under a lock that the
/// callback takes; from inside the callback they return at once. No callback comes after them: reports
/// that are still queued are dropped.
class IReportReader {
public:
    /// Sends all later reports to `callback`, which the caller still owns. Never waits, and always returns 0.
    virtual int StartRead(IReportReaderCallback* callback) = 0;
    virtual void StopRead() = 0;
    virtual ~IReportReader() = default;
    /// From now on `callback` gets `OnAnswersAgain`, whether or not reports are read. Null ends that, and
    /// waits as `StopRead` does.
    virtual void HearAnswers(IReportReaderCallback* callback) = 0;
};
