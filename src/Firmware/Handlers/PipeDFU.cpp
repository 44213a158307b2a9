#include "Firmware/Handlers/PipeDFU.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Firmware/HandlerReports.h"
#include "Portico/Clock.h"

#include <mutex>
#include <string>
#include <utility>

PipeDFU::PipeDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager,
                 DFUEventType answerType)
    : CommonDFU(std::move(devicePath), std::move(fileName), deviceManager, true), m_answerType(answerType) {}

bool PipeDFU::attach_device() {
    const Device held = CommonDFU::attach_device() ? device() : nullptr;
    IDeviceEvents* events = nullptr;
    if (held) held->getDeviceEvents(&events);
    return interfaceOf<IDFUEvents>(events) != nullptr;
}

bool PipeDFU::send(CustomData kind, std::span<const uint8_t> message) {
    const auto settings = deviceSettings();
    return settings &&
           settings->setData(kind, message.data(), static_cast<int32_t>(message.size())) == DM_RESULT_SUCCESS;
}

std::optional<DFUEventArgs> PipeDFU::awaitAnswer(std::chrono::milliseconds timeout) {
    std::unique_lock lock(m_answerMutex);
    Platform::waitFor(m_answered, lock, timeout, [this] { return !m_answers.empty() || m_isGone; });
    if (m_answers.empty()) return {};
    const DFUEventArgs answer = std::move(m_answers.front());
    m_answers.pop_front();
    return answer;
}

void PipeDFU::forgetAnswers() {
    const std::lock_guard lock(m_answerMutex);
    m_answers.clear();
}

void PipeDFU::sendFailure(const wchar_t* reason) {
    OnProgress(HandlerReports::failed(reason));
}

void PipeDFU::onDFUEventReceived(const DFUEventArgs& event) {
    if (event.getEventType() != m_answerType) return;
    const std::lock_guard lock(m_answerMutex);
    m_answers.push_back(event);
    m_answered.notify_all();
}

void PipeDFU::onDeviceGone() {
    const std::lock_guard lock(m_answerMutex);
    m_isGone = true;
    m_answered.notify_all();
}
