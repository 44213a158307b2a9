#include "Protocols/UsbDfu/DfuEngine.h"

#include "Protocols/UsbDfu/DfuDriver.h"

#include <cstdio>
#include <cstdlib>

namespace xj {

constexpr uint32_t kIoTimeoutMs = 60000;
constexpr uint32_t kOpenTimeoutMs = 10000;

DfuEngine::DfuEngine() : m_driver(std::make_unique<DfuDriver>(kIoTimeoutMs, kOpenTimeoutMs)) {}

DfuEngine::~DfuEngine() {
    const std::lock_guard lock(m_flagMutex);
    if (!m_busy) return;
    std::fputs("DfuEngine::~DfuEngine() -- destructor called while an operation is still in progress!\n",
               stderr);
    std::abort();
}

DfuResult DfuEngine::begin(bool mustBeOpen) {
    const std::lock_guard lock(m_flagMutex);
    if (m_open != mustBeOpen) return m_open ? kDfuResultErrorAlreadyOpen : kDfuResultErrorNotOpen;
    if (m_busy) return kDfuResultErrorBusy;
    m_busy = true;
    m_driver->clearAbort();
    return kDfuResultOk;
}

void DfuEngine::endOpenOrClose(bool isOpen) {
    const std::lock_guard lock(m_flagMutex);
    if (!isOpen) {
        m_locationId = 0;
        m_options = 0;
    }
    m_open = isOpen;
    m_busy = false;
}

DfuResult DfuEngine::open(uint32_t locationId) {
    if (const DfuResult refusal = begin(false)) return refusal;
    m_locationId = locationId;
    const DfuResult result = performOpen();
    endOpenOrClose(result == kDfuResultOk);
    return result;
}

DfuResult DfuEngine::open(uint32_t locationId, uint32_t options) {
    const DfuResult result = open(locationId);
    if (result == kDfuResultOk) setOptions(options);
    return result;
}

DfuResult DfuEngine::close() {
    if (const DfuResult refusal = begin(true))
        return refusal == kDfuResultErrorNotOpen ? kDfuResultOk : refusal;
    const DfuResult result = performClose();
    endOpenOrClose(false);
    return result;
}

DfuResult DfuEngine::run(DfuOperation operation, const std::function<DfuResult()>& hook) {
    if (const DfuResult refusal = begin(true)) return refusal;
    DfuResult result = kDfuResultErrorIo;
    try {
        m_driver->notifyStart(operation, 0);
        result = hook();
    } catch (...) {
        endOperation(result); // an engine that stayed busy could never be destroyed
        throw;
    }
    endOperation(result);
    return result;
}

void DfuEngine::endOperation(DfuResult result) {
    std::unique_lock lock(m_flagMutex);
    const std::function<void()> deliver = m_driver->recordEnd(result);
    m_busy = false;
    lock.unlock();
    deliver();
}

DfuResult DfuEngine::detach() {
    return run(kDfuOperationDetach, [&] { return performDetach(); });
}

DfuResult DfuEngine::restart() {
    return run(kDfuOperationRestart, [&] { return performRestart(); });
}

DfuResult DfuEngine::upload(DfuFirmware& firmware) {
    return run(kDfuOperationUpload, [&] { return performUpload(firmware); });
}

DfuResult DfuEngine::download(const DfuFirmware& firmware) {
    if (firmware.size() == 0) return kDfuResultErrorBadArgument;
    return run(kDfuOperationDownload, [&] { return performDownload(firmware); });
}

DfuResult DfuEngine::verify(const DfuFirmware& firmware) {
    return run(kDfuOperationVerify, [&] { return performVerify(firmware); });
}

DfuResult DfuEngine::abort() {
    return m_open ? performAbort() : kDfuResultErrorNotOpen;
}

DfuResult DfuEngine::probe(DeviceInfo& info, uint32_t timeoutMs) {
    return m_driver->probe(info, m_locationId, timeoutMs);
}

void DfuEngine::setOptions(uint32_t options) {
    m_options = options;
    m_driver->setOptions(options);
}

void DfuEngine::setCallback(Callback callback) {
    m_driver->setCallback(std::move(callback));
}

void DfuEngine::setTimeout(uint32_t ioTimeoutMs, uint32_t openTimeoutMs) {
    m_driver->setTimeout(ioTimeoutMs, openTimeoutMs);
}

void DfuEngine::setIoDelay(uint32_t inFrames, uint32_t outFrames) {
    m_driver->setIoDelay(inFrames, outFrames);
}

DfuResult DfuEngine::performAbort() {
    m_driver->setAbort();
    return kDfuResultOk;
}

DfuResult DfuEngine::performDetach() {
    return m_driver->detach(m_locationId, m_options);
}

DfuResult DfuEngine::performRestart() {
    return m_driver->restart(m_locationId, m_options);
}

DfuResult DfuEngine::performUpload(DfuFirmware& firmware) {
    return m_driver->upload(firmware, m_locationId, m_options);
}

DfuResult DfuEngine::performDownload(const DfuFirmware& firmware) {
    return m_driver->download(firmware, m_locationId, m_options);
}

DfuResult DfuEngine::performVerify(const DfuFirmware& firmware) {
    return m_driver->verify(firmware, m_locationId, m_options);
}

} // namespace xj
