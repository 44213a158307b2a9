#include "Api/Devices/OwnedDeviceDecorator.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Settings/FeatureLockConversion.h"

#include <cstring>
#include <functional>
#include <numeric>

namespace {

IDeviceManager& deviceManager() {
    IDeviceManager* manager = nullptr;
    if (getDeviceManager(&manager) != DM_RESULT_SUCCESS || !manager)
        throw DevMgrExc(DM_RESULT_FAIL, "OwnedDeviceDecorator constructor: Failed to get Device Manager");
    return *manager;
}

[[noreturn]] void throwNoDevice() {
    throw DevMgrExc(DM_RESULT_FAIL, "OwnedDeviceDecorator constructor: Failed to get device for PID");
}

IDevice* find(eProductID productId) {
    IDeviceManager& manager = deviceManager();
    for (const eVendorID vendorId : {kCorvexVendorId, kOrvanecomVendorId, kDellVendorId}) {
        IDevice* device = nullptr;
        if (manager.getDevice(vendorId, productId, &device) == DM_RESULT_SUCCESS && device) return device;
    }
    throwNoDevice();
}

IDevice* find(const std::wstring& path) {
    IDevice* device = nullptr;
    if (deviceManager().getDevice(path.c_str(), &device) != DM_RESULT_SUCCESS || !device) throwNoDevice();
    return device;
}

} // namespace

OwnedDeviceDecorator::OwnedDeviceDecorator(IDevice* device) : DeviceDecorator(device) {}
OwnedDeviceDecorator::OwnedDeviceDecorator(eProductID productId) : DeviceDecorator(find(productId)) {}
OwnedDeviceDecorator::OwnedDeviceDecorator(const std::wstring& path) : DeviceDecorator(find(path)) {}

OwnedDeviceDecorator::~OwnedDeviceDecorator() {
    if (!device()) return;
    void_xcptnet([this] {
        if (auto* const events = interfaceOf<IBaseEvents>(getDeviceEvents()))
            events->unregCbBaseEvents(&m_receiver);
    });
    device()->Release();
}

/// Asks the device to send the data as an event.
bool OwnedDeviceDecorator::request(CustomData kind) {
    auto* const settings = interfaceOf<IDeviceSettings>(getHostCommand());
    auto* const events = settings ? interfaceOf<IBaseEvents>(getDeviceEvents()) : nullptr;
    if (!events) return false;
    events->regCbBaseEvents(&m_receiver); // a second registration is refused and does no harm
    return settings->getData(kind) == DM_RESULT_SUCCESS;
}

DMResult OwnedDeviceDecorator::send(CustomData kind, const uint8_t* data, int length) {
    auto* const settings = interfaceOf<IDeviceSettings>(getHostCommand());
    return settings ? settings->setData(kind, data, length) : DM_RESULT_NOT_SUPPORTED;
}

std::future<std::string> OwnedDeviceDecorator::GetPassword() {
    return m_passwords.ask("", [this] { return request(CUSTOM_DATA_PASSWORD); });
}

DMResult OwnedDeviceDecorator::SetPassword(const char* text) {
    return send(CUSTOM_DATA_PASSWORD, reinterpret_cast<const uint8_t*>(text),
                static_cast<int>(std::strlen(text)));
}

std::future<unsigned> OwnedDeviceDecorator::HID1_GetFeatureLock() {
    return m_hid1Locks.ask(0, [this] { return request(CUSTOM_DATA_FEATURE_LOCK); });
}

DMResult OwnedDeviceDecorator::HID1_SetFeatureLock(unsigned mask) {
    const uint8_t bytes[] = {static_cast<uint8_t>(mask), static_cast<uint8_t>(mask >> 8),
                             static_cast<uint8_t>(mask >> 16), static_cast<uint8_t>(mask >> 24)};
    return send(CUSTOM_DATA_FEATURE_LOCK, bytes, sizeof bytes);
}

std::future<std::set<unsigned>> OwnedDeviceDecorator::HID2_GetFeatureLock() {
    return m_hid2Locks.ask({SETTING_NONE}, [this] { return request(CUSTOM_DATA_FEATURE_LOCK); });
}

DMResult OwnedDeviceDecorator::HID2_SetFeatureLock(const std::set<unsigned>& ids) {
    if (!interfaceOf<IDeviceSettings>(getHostCommand())) return DM_RESULT_NOT_SUPPORTED;
    uint8_t codes[256] = {};
    int length = sizeof codes;
    if (!hid2_feature_lock_settings_to_data(ids, codes, length)) return DM_RESULT_BUFFER_TOO_SMALL;
    return send(CUSTOM_DATA_FEATURE_LOCK, codes, length);
}

void OwnedDeviceDecorator::LockedReceived(const FeatureLock* entries, size_t count) {
    const IHostCommand* const command = getHostCommand();
    if (!command) return;
    if (command->isSupported(FEATURE_TYPE_HID2))
        m_hid2Locks.answer(hid2_feature_lock_data_to_settings(entries, static_cast<int>(count)));
    else
        m_hid1Locks.answer(std::accumulate(entries, entries + count, 0u, std::bit_or<>()));
}

void OwnedDeviceDecorator::PasswordReceived(const unsigned char* bytes, size_t length) {
    m_passwords.answer(std::string(reinterpret_cast<const char*>(bytes), length));
}

void OwnedDeviceDecorator::BaseDeviceEventsReceiver::onBaseEventReceived(const BaseEventArgs& args) {
    switch (args.type) {
    case BASE_EVENT_TYPE_FEATURE_LOCK:
        m_owner.LockedReceived(args.featureLock, std::size(args.featureLock));
        break;
    case BASE_EVENT_TYPE_PASSWORD:
        m_owner.PasswordReceived(args.password, sizeof args.password);
        break;
    default:
        break;
    }
}
