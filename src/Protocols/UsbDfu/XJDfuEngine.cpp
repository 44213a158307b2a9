#include "Protocols/UsbDfu/XJDfuEngine.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

bool XJDfuFirmware::validateURL(const std::string& path, bool checkCRC) {
    return xj::DfuFirmware().load(path, !checkCRC) == kDfuResultOk;
}

bool XJDfuFirmware::validateIdent(uint16_t ident, const XJUsbDictionary& device, const std::string& key) {
    const std::optional<uint64_t> number = xj_UsbDictionaryNumber(device, key);
    return number && static_cast<uint16_t>(*number) == ident;
}

bool XJDfuFirmware::isURLCompatibleWithDevice(const std::string& path, const XJUsbDictionary& device,
                                              bool ignoreDeviceRelease) {
    xj::DfuFirmware file;
    const auto matches = [&](uint16_t id, const char* key) {
        return id == kAnyId || validateIdent(id, device, key);
    };
    return file.load(path, true) == kDfuResultOk && matches(file.vendorId(), "VendorID") &&
           matches(file.productId(), "ProductID") &&
           (ignoreDeviceRelease || matches(file.deviceRelease(), "DeviceRelease"));
}

XJDfuEngine::XJDfuEngine(Platform::SerialQueue& runLoop, std::unique_ptr<xj::DfuEngine> engine)
    : m_engine(std::move(engine)), m_calls(runLoop) {
    m_engine->setCallback(*this, &XJDfuEngine::dfuCallback);
}

void XJDfuEngine::setDelegate(Delegate delegate) {
    const std::lock_guard lock(m_mutex);
    m_delegate.swap(delegate);
}

DfuResult XJDfuEngine::openDevice(const XJUsbDictionary& device) {
    uint16_t vendor = 0, product = 0;
    uint32_t location = 0;
    if (!xj_UsbDictionaryToUsbIdentifiers(vendor, product, location, device))
        return kDfuResultErrorBadArgument;
    return m_engine->open(location);
}

DfuResult XJDfuEngine::abort() {
    m_engine->abort();
    return kDfuResultOk;
}

bool XJDfuEngine::isExecuting() const {
    const std::lock_guard lock(m_mutex);
    return m_executing;
}

DfuResult XJDfuEngine::startDetach() {
    return start([this] { m_engine->detach(); });
}

DfuResult XJDfuEngine::startRestart() {
    return start([this] { m_engine->restart(); });
}

DfuResult XJDfuEngine::startUpload(const std::string& path) {
    if (path.empty()) return kDfuResultErrorBadArgument;
    return start([this, path] {
        xj::DfuFirmware image;
        if (m_engine->upload(image) == kDfuResultOk) m_end->result = image.save(path);
    });
}

DfuResult XJDfuEngine::startWithFile(const std::string& path,
                                     DfuResult (xj::DfuEngine::*operation)(const xj::DfuFirmware&)) {
    if (path.empty()) return kDfuResultErrorBadArgument;
    const auto image = std::make_shared<xj::DfuFirmware>();
    if (const DfuResult failure = image->load(path)) return failure;
    return start([this, operation, image] { (*m_engine.*operation)(*image); });
}

DfuResult XJDfuEngine::start(std::function<void()> operation) {
    {
        const std::lock_guard lock(m_mutex);
        if (std::exchange(m_executing, true)) return kDfuResultErrorBusy;
    }
    m_worker.async([this, operation = std::move(operation)] {
        const std::shared_ptr<void> finisher(nullptr, [this](void*) { finish(); });
        operation();
    });
    return kDfuResultOk;
}

void XJDfuEngine::dfuCallback(const DfuNotification* notification) {
    if (notification->action == kDfuActionEnd)
        m_end = *notification;
    else
        queue(*notification);
}

/// The delegate may start the next operation as soon as it hears the END.
void XJDfuEngine::finish() {
    {
        const std::lock_guard lock(m_mutex);
        m_executing = false;
    }
    if (const std::optional<DfuNotification> end = std::exchange(m_end, std::nullopt)) queue(*end);
}

void XJDfuEngine::queue(const DfuNotification& notification) {
    const std::lock_guard lock(m_mutex);
    if (m_pending.empty()) m_calls.post([this] { processDfuNotifications(); });
    m_pending.push_back(notification);
}

void XJDfuEngine::processDfuNotifications() {
    std::unique_lock lock(m_mutex);
    std::vector<DfuNotification> batch = std::exchange(m_pending, {});
    const Delegate delegate = m_delegate;
    lock.unlock();
    if (!delegate) return;
    for (const DfuNotification& notification : batch)
        if (notification.action != kDfuActionUpdate || &notification == &batch.back())
            delegate(*this, &notification);
}
