#include "DeviceManager/Model/Device.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "Base/Trace.h"
#include "DeviceManager/Model/DeviceAttributes.h"

#include <algorithm>
#include <cwchar>
#include <utility>

namespace {

DMResult copyText(const std::wstring& text, wchar_t* buffer, int length) {
    if (length < 0) return DM_RESULT_ILLEGAL_ARGUMENT;
    if (!buffer) return DM_RESULT_FAIL;
    if (text.size() >= static_cast<size_t>(length)) return DM_RESULT_BUFFER_TOO_SMALL;
    std::wmemcpy(buffer, text.c_str(), text.size() + 1);
    return DM_RESULT_SUCCESS;
}

template <typename Interface, typename Object>
DMResult handOut(const std::shared_ptr<Object>& object, Interface** out) {
    if (!out) return DM_RESULT_ILLEGAL_ARGUMENT;
    *out = object.get();
    return DM_RESULT_SUCCESS;
}

template <typename Object>
DMResult keep(std::shared_ptr<Object>& place, std::shared_ptr<Object> object) {
    if (!object) return DM_RESULT_ILLEGAL_ARGUMENT;
    place = std::move(object);
    return DM_RESULT_SUCCESS;
}

} // namespace

Device::Device(HIDAL_Device* handle, const HID_Info& ids, const Product_Info& product,
               IDeviceManager* manager)
    : m_handle(handle), m_ids(ids), m_product(product), m_path(hidal_get_path(handle)), m_manager(manager) {}

Device::~Device() = default;

void Device::Release() {
    if (m_reportThread.load() == std::this_thread::get_id()) {
        detach();
        m_releasedInReport = true;
        return;
    }
    void_xcptnet([this] {
        const std::shared_ptr<IDeviceExtInternal> extension = m_extension;
        if (extension) extension->PreRelease();
        std::unique_lock lock(m_releaseMutex);
        m_released = true;
        std::shared_ptr<IReportReader> reader = std::move(m_reader);
        // A device that is still in use passes to `ConnectedDeviceConnectDisconnectThreadObject`, which
        // destroys it later. Only its handle is closed now, at the end of this operation.
        const auto handle = std::move(m_handle);
        lock.unlock();
        if (reader) {
            reader->StopRead(); // also waits for a delivery that goes on since an earlier `detach`
            reader->HearAnswers(nullptr);
        }
        m_attached = false;
        reader.reset();
        if (!extension || !extension->Release()) delete this;
    });
}

DMResult Device::getDevicePath(wchar_t* buffer, int length) {
    return copyText(m_path, buffer, length);
}

DMResult Device::getInternalName(wchar_t* buffer, int length) {
    return copyText(m_internalName, buffer, length);
}

DMResult Device::getProductName(wchar_t* buffer, int length) {
    return copyText(m_product.productName, buffer, length);
}

DMResult Device::getManufacturerName(wchar_t* buffer, int length) {
    return copyText(m_product.manufacturerName, buffer, length);
}

DMResult Device::getSerialNumber(wchar_t* buffer, int length) {
    return copyText(m_product.serialNumber, buffer, length);
}

/// A device that is not attached brings no reports, but its listeners hear that it answers again.
DMResult Device::registerCallback(IDeviceCallback* listener) {
    void_xcptnet([this] {
        const std::lock_guard lock(m_releaseMutex);
        makeReader();
    });
    m_answerListeners.subscribe(dynamic_cast<IDeviceAnswerCallback*>(listener));
    return m_rawListeners.subscribe(listener);
}

DMResult Device::unregisterCallback(IDeviceCallback* listener) {
    m_answerListeners.cancel_subscription(dynamic_cast<IDeviceAnswerCallback*>(listener));
    return m_rawListeners.cancel_subscription(listener);
}

bool Device::isSilent() {
    const std::lock_guard lock(m_releaseMutex);
    return hidal_is_silent(m_handle.get());
}

void Device::makeReader() {
    if (m_reader || m_released || !m_attributes) return;
    LOG_INFO("Creating report reader");
    m_reader = GetReportReader(m_path, m_attributes->GetDeviceCaps()->InputReportByteLength);
    if (!m_reader) return;
    m_reader->HearAnswers(this);
    LOG_INFO("ReportReader created.");
}

bool Device::attach() {
    FUNCLOG;
    return xcptnet(false, [this] {
        if (m_attached) {
            LOG_ERROR("Device already attached");
            return false;
        }
        const std::lock_guard lock(m_releaseMutex);
        if (m_released || m_attached) return false;
        makeReader();
        m_attached = m_reader && m_reader->StartRead(this) == 0;
        if (m_attached)
            LOG_INFO("Device attached");
        else
            LOG_ERROR("Failed to attach");
        return m_attached.load();
    });
}

bool Device::detach() {
    FUNCLOG;
    return xcptnet(false, [this] {
        if (!m_attached) return true;
        std::unique_lock lock(m_releaseMutex);
        const std::shared_ptr<IReportReader> reader = m_reader;
        lock.unlock();
        if (reader) reader->StopRead();
        m_attached = false;
        return true;
    });
}

bool Device::isSupported(unsigned short usage) {
    FUNCLOG;
    return m_attributes && m_attributes->HasUsage(usage);
}

DMResult Device::getDeviceAttributes(IDeviceAttributes** out) {
    return handOut(m_attributes, out);
}

IDeviceAttributes* Device::getDeviceAttributes() const {
    return m_attributes.get();
}

DMResult Device::getHostCommand(IHostCommand** out) {
    return handOut(m_hostCommand, out);
}

DMResult Device::getDeviceEvents(IDeviceEvents** out) {
    return handOut(m_events, out);
}

DMResult Device::getDeviceListener(IDeviceListener** out) {
    return handOut(m_listener, out);
}

DMResult Device::getDeviceExtInternal(IDeviceExtInternal** out) {
    return handOut(m_extension, out);
}

DMResult Device::setDeviceAttributes(DeviceAttributes* attributes) {
    return DM_xcptnet([&] { return keep(m_attributes, std::shared_ptr<DeviceAttributes>(attributes)); });
}

DMResult Device::setHostCommand(std::shared_ptr<IHostCommandDisposable> hostCommand) {
    return keep(m_hostCommand, std::move(hostCommand));
}

DMResult Device::setDeviceEvents(std::shared_ptr<IDeviceEventsDisposable> events) {
    return keep(m_events, std::move(events));
}

DMResult Device::setDeviceListener(std::shared_ptr<IDeviceListenerDisposable> listener) {
    return keep(m_listener, std::move(listener));
}

DMResult Device::setDeviceExtInternal(std::shared_ptr<IDeviceExtInternal> extension) {
    return keep(m_extension, std::move(extension));
}

DMResult Device::getDeviceType(unsigned int* count, DeviceType* types) {
    if (!count || !types) return DM_RESULT_ILLEGAL_ARGUMENT;
    return DM_xcptnet([&] {
        const struct {
            FeatureType feature;
            DeviceType type;
        } kinds[] = {
            {FEATURE_TYPE_BT_HEADSET, DEVICE_BT_HEADSET},
            {FEATURE_TYPE_CORDED, DEVICE_CORDED},
        };
        unsigned int next = 0;
        for (const auto& kind : kinds) {
            if (!m_hostCommand || !m_hostCommand->isSupported(kind.feature)) continue;
            if (next >= *count) return DM_RESULT_BUFFER_TOO_SMALL;
            types[next++] = kind.type;
        }
        return DM_RESULT_SUCCESS;
    });
}

/// A listener may release the device from inside the event.
void Device::deliver(const std::function<void()>& event) {
    m_reportThread = std::this_thread::get_id();
    void_xcptnet(event);
    m_reportThread = std::thread::id();
    if (m_releasedInReport) Release();
}

void Device::OnAnswersAgain() {
    FUNCLOG;
    deliver([this] { m_answerListeners.fire(&IDeviceAnswerCallback::onAnswersAgain, m_path); });
}

void Device::OnReportDataReceived(const ReportDataEventArgs& args) {
    FUNCLOG;
    deliver([&] {
        const ReportDataEventArgs copy = args;
        const uint32_t length = std::min<uint32_t>(copy.length, sizeof copy.data);
        if (m_events) m_events->setInputReport(copy.data, static_cast<int32_t>(length));
        m_rawListeners.fire(&IDeviceCallback::onDataReceived, copy);
    });
}
