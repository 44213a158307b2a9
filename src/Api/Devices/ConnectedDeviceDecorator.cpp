#include "Api/Devices/ConnectedDeviceDecorator.h"

#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/DeviceTexts.h"
#include "Api/Devices/IDevice.h"
#include "Api/Settings/FeatureLockConversion.h"
#include "Base/TypeConverter.h"

ConnectedDeviceDecorator::~ConnectedDeviceDecorator() {
    m_device->unregisterCallback(&m_receiver);
}

std::wstring ConnectedDeviceDecorator::getProductName() const {
    return textOf(*m_device, &IConnectedDevice::getProductName);
}

std::wstring ConnectedDeviceDecorator::getManufacturerName() const {
    return textOf(*m_device, &IConnectedDevice::getManufacturerName);
}

std::wstring ConnectedDeviceDecorator::getSerialNumber() const {
    unsigned char number[200] = {};
    if (m_device->getSerialNumber(number, sizeof number) != DM_RESULT_SUCCESS) return {};
    return bcdtowstr(number, 32);
}

std::wstring ConnectedDeviceDecorator::getOriginDevicePath() const {
    const std::unique_ptr<IConnectedDeviceAddress, IDisposableDeleter> address(m_device->getAddress());
    IDevice* const origin = address ? address->getOriginDevice() : nullptr;
    wchar_t path[201] = {};
    return origin && origin->getDevicePath(path, 200) == DM_RESULT_SUCCESS ? std::wstring(path)
                                                                           : std::wstring();
}

IConnectedDeviceSettings* ConnectedDeviceDecorator::getDeviceSettings() {
    {
        const std::lock_guard lock(m_mutex);
        if (m_settings) return m_settings.get();
    }
    IConnectedDeviceSettings* settings = nullptr;
    m_device->getDeviceSettings(&settings);
    Settings found(settings);
    const std::lock_guard lock(m_mutex);
    if (!m_settings) m_settings = std::move(found);
    return m_settings.get();
}

std::future<std::set<unsigned>> ConnectedDeviceDecorator::GetFeatureLock() {
    return m_locks.ask({SETTING_NONE}, [this] {
        IConnectedDeviceSettings* const settings = getDeviceSettings();
        if (!settings) return false;
        m_device->registerCallback(&m_receiver); // a second registration is refused and does no harm
        return settings->getData(CUSTOM_DATA_FEATURE_LOCK) == DM_RESULT_SUCCESS;
    });
}

DMResult ConnectedDeviceDecorator::SetFeatureLock(const std::set<unsigned>& ids) {
    IConnectedDeviceSettings* const settings = getDeviceSettings();
    if (!settings) return DM_RESULT_NOT_SUPPORTED;
    uint8_t codes[256] = {};
    int length = sizeof codes;
    if (!hid2_feature_lock_settings_to_data(ids, codes, length)) return DM_RESULT_BUFFER_TOO_SMALL;
    return settings->setData(CUSTOM_DATA_FEATURE_LOCK, codes, length);
}

void ConnectedDeviceDecorator::LockedReceived(const FeatureLock* entries, size_t count) {
    m_locks.answer(filterFeatureLock(hid2_feature_lock_data_to_settings(entries, static_cast<int>(count))));
}

std::set<unsigned> ConnectedDeviceDecorator::filterFeatureLock(const std::set<unsigned>& ids) const {
    std::set<unsigned> filtered = ids;
    if (DeviceTest::IsConnectedDeviceSupport(m_device->getProductID()))
        for (const unsigned id :
             {SETTING_RING_TONE_VOLUME_PSTN, SETTING_RING_TONE_PSTN, SETTING_TONE_CONTROL_PSTN})
            filtered.erase(id);
    return filtered;
}

void ConnectedDeviceDecorator::ConnectedDeviceEventsReceiver::onBaseEventReceived(const BaseEventArgs& args) {
    if (args.type == BASE_EVENT_TYPE_FEATURE_LOCK)
        m_owner.LockedReceived(args.featureLock, std::size(args.featureLock));
}
