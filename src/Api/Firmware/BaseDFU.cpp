#include "Api/Firmware/BaseDFU.h"

#include "Api/Firmware/FWUInfo.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <algorithm>
#include <cwctype>
#include <string>

BaseDFU::~BaseDFU() = default;

DMResult BaseDFU::registerCallback(IFWUEventsCallback* observer) {
    return m_observers.subscribe(observer);
}

DMResult BaseDFU::unregisterCallback(IFWUEventsCallback* observer) {
    return m_observers.cancel_subscription(observer);
}

void BaseDFU::Start() {
    if (m_worker.joinable()) return;
    LOG_INFO("BaseDFU: Starting update thread");
    listenToDeviceManager();
    m_worker = std::thread([this] { runWorker(); });
}

bool BaseDFU::ValidateSKU(int pid, const wchar_t* fileName) {
    if (!m_enableSKUValidation) return true;
    std::wstring name = fileName ? fileName : L"";
    std::ranges::transform(name, name.begin(), [](wchar_t letter) { return std::towupper(letter); });
    return !name.empty() && name.find(longtowstr(pid, 16)) != std::wstring::npos;
}

void BaseDFU::Release() {
    const auto stopListening = [this] {
        if (m_isListening.exchange(false)) m_deviceManager->unregisterCallback(this);
    };
    stopListening();
    if (m_worker.joinable()) m_worker.join();
    stopListening(); // the worker may have registered again
    stopThreads();
    delete this;
}

void BaseDFU::OnProgress(const FWUEventArgs& report) {
    if (isCompleted(report.status) || isFailure(report.status)) m_hasReportedEnd = true;
    m_observers.fire(&IFWUEventsCallback::onDFUProgress, report);
}

void BaseDFU::listenToDeviceManager() {
    if (m_deviceManager && !m_isListening.exchange(true)) m_deviceManager->registerCallback(this);
}

void BaseDFU::runWorker() {
    Platform::setThreadName("FirmwareUpdate");
    std::string reason = "The update ended without a result.";
    try {
        DoUpdateThread();
    } catch (const std::exception& exception) {
        reason = exception.what();
    } catch (...) {
        reason = "Unknown exception.";
    }
    if (m_hasReportedEnd) return;

    LOG_ERROR("The handler has failed: " + reason);
    FWUEventArgs report{FWU_STATUS_ERROR};
    report.setTexts(FWUInfo::FailurePrefix + wide(reason));
    OnProgress(report);
}
