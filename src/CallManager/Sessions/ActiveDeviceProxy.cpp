#include "CallManager/Sessions/ActiveDeviceProxy.h"

#include "Api/Calls/ICallManager.h"
#include "Api/Devices/NullDevice.h"
#include "CallManager/IDeviceSource.h"

ActiveDeviceProxy::ActiveDeviceProxy(ICallManager* callManager, const wchar_t* path)
    : m_path(path ? path : L""), m_callManager(callManager) {}

std::shared_ptr<IDevice> ActiveDeviceProxy::resolve() {
    auto* const source = dynamic_cast<IDeviceSource*>(m_callManager);
    std::shared_ptr<IDevice> device = source ? source->shareDevice(m_path) : nullptr;
    // `m_device` is kept, because the objects that it handed out may still be in use.
    if (!device) return std::make_shared<NullDevice>();
    std::shared_ptr<IDevice> last = device;
    const std::lock_guard lock(m_mutex);
    m_device.swap(last); // The previous device is released after unlocking.
    return device;
}

// clang-format off
void     ActiveDeviceProxy::Release()                                               { delete this; }
int32_t  ActiveDeviceProxy::getProductID()                                          { return resolve()->getProductID(); }
int32_t  ActiveDeviceProxy::getVendorID()                                           { return resolve()->getVendorID(); }
int32_t  ActiveDeviceProxy::getVersionNumber()                                      { return resolve()->getVersionNumber(); }
DMResult ActiveDeviceProxy::getDevicePath(wchar_t* buffer, int length)              { return resolve()->getDevicePath(buffer, length); }
DMResult ActiveDeviceProxy::getInternalName(wchar_t* buffer, int length)            { return resolve()->getInternalName(buffer, length); }
DMResult ActiveDeviceProxy::getProductName(wchar_t* buffer, int length)             { return resolve()->getProductName(buffer, length); }
DMResult ActiveDeviceProxy::getManufacturerName(wchar_t* buffer, int length)        { return resolve()->getManufacturerName(buffer, length); }
DMResult ActiveDeviceProxy::getSerialNumber(wchar_t* buffer, int length)            { return resolve()->getSerialNumber(buffer, length); }
bool     ActiveDeviceProxy::isAttached()                                            { return resolve()->isAttached(); }
bool     ActiveDeviceProxy::attach()                                                { return resolve()->attach(); }
bool     ActiveDeviceProxy::detach()                                                { return resolve()->detach(); }
bool     ActiveDeviceProxy::isSupported(unsigned short usage)                       { return resolve()->isSupported(usage); }
DMResult ActiveDeviceProxy::getDeviceAttributes(IDeviceAttributes** out)            { return resolve()->getDeviceAttributes(out); }
DMResult ActiveDeviceProxy::getHostCommand(IHostCommand** out)                      { return resolve()->getHostCommand(out); }
DMResult ActiveDeviceProxy::getDeviceEvents(IDeviceEvents** out)                    { return resolve()->getDeviceEvents(out); }
DMResult ActiveDeviceProxy::getDeviceListener(IDeviceListener** out)                { return resolve()->getDeviceListener(out); }
DMResult ActiveDeviceProxy::setOption(DeviceOption option, int value)               { return resolve()->setOption(option, value); }
DMResult ActiveDeviceProxy::registerCallback(IDeviceCallback* listener)             { return resolve()->registerCallback(listener); }
DMResult ActiveDeviceProxy::unregisterCallback(IDeviceCallback* listener)           { return resolve()->unregisterCallback(listener); }
DMResult ActiveDeviceProxy::getDeviceType(unsigned int* count, DeviceType* types)   { return resolve()->getDeviceType(count, types); }
IDeviceManager* ActiveDeviceProxy::getDeviceManager()                               { return resolve()->getDeviceManager(); }
DMResult ActiveDeviceProxy::getOption(DeviceOption option, int* value, short size, short* count) {
    return resolve()->getOption(option, value, size, count);
}
// clang-format on
