#pragma once

#include "Protocols/UsbDfu/DfuEngine.h"
#include "Protocols/UsbDfu/XJUsbDiscovery.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

/// A firmware file, with tests of whether it suits a device of a discovery. An empty path gives
/// kDfuResultErrorInvalidFile, or false.
class XJDfuFirmware : public xj::DfuFirmware {
public:
    DfuResult loadFromURL(const std::string& path) { return path.empty() ? kNoFile : load(path, false); }
    DfuResult loadTrailerFromURL(const std::string& path) {
        return path.empty() ? kNoFile : load(path, true);
    }
    DfuResult saveToURL(const std::string& path) const { return path.empty() ? kNoFile : save(path); }

    static bool validateURL(const std::string& path, bool checkCRC);
    /// Whether the low 16 bits of the device's number under `key` are `ident`.
    static bool validateIdent(uint16_t ident, const XJUsbDictionary& device, const std::string& key);
    /// Judges by the ids in the file's suffix, and does not check the CRC.
    static bool isURLCompatibleWithDevice(const std::string& path, const XJUsbDictionary& device,
                                          bool ignoreDeviceRelease = false);

private:
    static constexpr DfuResult kNoFile = kDfuResultErrorInvalidFile;
};

/// An engine that runs its long operations on a thread of its own, and tells a delegate of them on the
/// owner's queue. Any thread may call, the delegate too.
class XJDfuEngine {
public:
    /// Receives every START and END. Of several UPDATEs that are waiting on the queue, it receives only the
    /// last one.
    using Delegate = std::function<void(XJDfuEngine&, const DfuNotification*)>;

    /// `runLoop` must outlive the object; `engine` must not be null.
    explicit XJDfuEngine(Platform::SerialQueue& runLoop,
                         std::unique_ptr<xj::DfuEngine> engine = std::make_unique<xj::DfuEngine>());
    /// Waits for a running operation, so abort it first. The delegate is not called any more. Do not destroy
    /// the engine from within the delegate.
    ~XJDfuEngine() { m_calls.end(); }

    void setDelegate(Delegate delegate);

    /// Returns kDfuResultErrorBadArgument unless "VendorID", "ProductID" and "LocationID" are numbers.
    DfuResult openDevice(const XJUsbDictionary& device);
    DfuResult closeDevice() { return m_engine->close(); }
    /// Always succeeds.
    DfuResult abort();

    /// The `start...` operations return at once, and the END notification carries the result; on a closed
    /// engine none comes. They return kDfuResultErrorBusy until the previous operation has ended,
    /// kDfuResultErrorBadArgument for an empty path, and the error of a file that does not load.
    DfuResult startDetach();
    DfuResult startRestart();
    /// Ends with kDfuResultErrorIo when the file cannot be saved.
    DfuResult startUpload(const std::string& path);
    DfuResult startDownload(const std::string& path) { return startWithFile(path, &xj::DfuEngine::download); }
    DfuResult startVerify(const std::string& path) { return startWithFile(path, &xj::DfuEngine::verify); }
    bool isExecuting() const;

private:
    DfuResult start(std::function<void()> operation);
    DfuResult startWithFile(const std::string& path,
                            DfuResult (xj::DfuEngine::*operation)(const xj::DfuFirmware&));
    void dfuCallback(const DfuNotification* notification);
    void finish();
    void queue(const DfuNotification& notification);
    void processDfuNotifications();

    const std::unique_ptr<xj::DfuEngine> m_engine;
    std::optional<DfuNotification> m_end; ///< on the worker: held back until the operation has returned

    mutable std::mutex m_mutex;
    Delegate m_delegate;
    bool m_executing = false;
    std::vector<DfuNotification> m_pending;

    xj::PostedCalls m_calls;
    xj::RunLoopThread m_worker{"XJDfuEngine"}; ///< last, so that it ends first
};
