#include "Programs/TesselClientHost/Tray/TrayDevice.h"

#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/DeviceTexts.h"
#include "Api/Devices/IAdvanceSettingsExt.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/ProductIds.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Portico/Clock.h"

#include <boost/algorithm/string/predicate.hpp>

#include <chrono>
#include <memory>
#include <string>

namespace ClientHost {
namespace {

using namespace std::chrono_literals;

template <typename Object>
using Owned = std::unique_ptr<Object, IDisposableDeleter>;

bool isVisible(MuteAlertValues alert) {
    return alert == MUTE_ALERT_VOICE_VISIBLE || alert == MUTE_ALERT_VOICE_VISIBLE_AND_AUDIBLE;
}

bool showsMuteAlert(IConnectedDevice& child) {
    IConnectedDeviceSettings* found = nullptr;
    child.getDeviceSettings(&found);
    const Owned<IConnectedDeviceSettings> settings(found);
    MuteAlertValues alert{};
    return settings && settings->getMuteAlert(alert) == DM_RESULT_SUCCESS && isVisible(alert);
}

HeadsetType GetHeadsetType(IHostCommandExt& command) {
    HeadsetType type = HEADSET_TYPE_UNKNOWN;
    const Platform::TimePoint end = Platform::now() + 1s;
    if (command.getHeadsetType(type) == DM_RESULT_SUCCESS) return type;
    command.sendVersionRequest();
    while (Platform::now() < end) {
        Platform::sleepFor(100ms);
        const DMResult result = command.getHeadsetType(type);
        if (result == DM_RESULT_SUCCESS) break;
        LOG_WARN("Headset Type = %d", type);
        if (result != DM_RESULT_DATA_NOT_AVAILABLE) break;
    }
    return type;
}

} // namespace

TrayDevice::TrayDevice(std::shared_ptr<IDevice> device, IDeviceManager& manager, Events& events,
                       bool registers)
    : isOutOfRange(isInBlackList(device->getProductID())), m_device(std::move(device)), m_manager(manager),
      m_events(events), m_registers(registers), m_path(textOf(*m_device, &IDevice::getDevicePath)),
      m_productId(m_device->getProductID()) {
    name = productName();
    m_device->getDeviceEvents(&m_deviceEvents);
    m_device->getDeviceListener(&m_listener);
    // The listeners come first, so that they get what the device reports on being attached.
    if (m_deviceEvents) m_deviceEvents->regCbDeviceEvents(this);
    if (auto* const more = interfaceOf<IDeviceEventsExt>(m_deviceEvents)) more->regCbDeviceEventsExt(this);
    if (m_listener) m_listener->registerCallback(this);
    m_device->attach();
    registerCommand(REGISTRATION_ATTACH);
}

TrayDevice::~TrayDevice() {
    leaveChildren();
    if (m_deviceEvents) m_deviceEvents->unregCbDeviceEvents(this);
    if (auto* const more = interfaceOf<IDeviceEventsExt>(m_deviceEvents)) more->unregCbDeviceEventsExt(this);
    if (m_listener) m_listener->unregisterCallback(this);
    registerCommand(REGISTRATION_DETACH);
    m_device->detach();
}

template <typename Interface>
Interface* TrayDevice::command() const {
    IHostCommand* command = nullptr;
    m_device->getHostCommand(&command);
    return interfaceOf<Interface>(command);
}

void TrayDevice::registerCommand(RegistrationType type) {
    if (auto* const host = command<IHostCommand>(); host && m_registers) host->registerCommand(type);
}

bool TrayDevice::isAdapter() const {
    return isIn(ProductSet::kBluetoothAdapters, m_productId);
}

bool TrayDevice::isAgentAudioProcessor() const {
    return isIn(ProductSet::kAgentAudioProcessors, m_productId);
}

bool TrayDevice::isAttached() const {
    return m_device->isAttached();
}

std::wstring TrayDevice::productName() const {
    return textOf(*m_device, &IDevice::getProductName);
}

std::wstring TrayDevice::headsetName() const {
    wchar_t text[256] = {};
    if (auto* const host = command<IHostCommandExt>(); host && !isAdapter())
        host->getHeadsetProductName(text, std::size(text) - 1);
    return text;
}

std::wstring TrayDevice::headsetModel() const {
    auto* const host = command<IHostCommandExt>();
    if (!host || isAdapter() || DeviceTest::IsConnectedDeviceSupport(m_productId) ||
        isIn(ProductSet::kNaiadra, m_productId))
        return {};
    return HeadsetTypeToCorvexString(GetHeadsetType(*host), m_productId);
}

// --- Mute -------------------------------------------------------------------------------------------------

bool TrayDevice::isMuted() const {
    bool muted = false;
    return m_listener && m_listener->getMute(muted) == DM_RESULT_SUCCESS && muted;
}

bool TrayDevice::setMute(bool mute) {
    return m_listener && m_listener->setMute(mute) == DM_RESULT_SUCCESS;
}

bool TrayDevice::showsMuteReminder() const {
    VoiceMuteReminder reminder{};
    if (auto* const host = command<IAdvanceSettingsExt>();
        host && host->getVoiceMuteReminder(reminder) == DM_RESULT_SUCCESS)
        return reminder == VOICE_MUTE_REMINDER_VISIBLE || reminder == VOICE_MUTE_REMINDER_VISIBLE_AND_AUDIBLE;
    MuteAlertValues alert{};
    auto* const settings = command<IDeviceSettingsExt>();
    return settings && settings->getMuteAlert(alert) == DM_RESULT_SUCCESS && isVisible(alert);
}

void TrayDevice::setVoiceNotes(bool on) {
    if (auto* const settings = command<IAdvanceSettingsExt>()) {
        settings->setVOIPAudioToPSTNMix(false);
        settings->setVOIPSoftMute(on);
    }
}

void TrayDevice::endVoiceNotes() {
    if (auto* const settings = command<IAdvanceSettingsExt>()) {
        settings->setVOIPSoftMute(false);
        settings->setVOIPAudioToPSTNMix(false);
    }
}

// --- The headset behind an adapter ------------------------------------------------------------------------

void TrayDevice::followChildren() {
    if (m_extension || DeviceTest::IsConnectedDeviceSupport(m_productId)) return;
    m_extension = interfaceOf<IDeviceExt>(m_manager.getDeviceExtension(m_device.get(), false));
    if (m_extension) m_extension->registerCallback(&m_childCallbacks);
    askForChildren();
}

void TrayDevice::leaveChildren() {
    if (!m_extension) return;
    m_extension->unregisterCallback(&m_childCallbacks);
    if (IConnectedDevice* const known = child ? knownChild(child->address) : nullptr)
        known->unregisterCallback(&m_childCallbacks);
    child.reset();
    m_extension = nullptr;
}

void TrayDevice::askForChildren() {
    if (m_extension) m_extension->getAllConnectedDevices();
}

/// Unlike `getConnectedDevice`, this does not try to open a connection to one that has gone.
IConnectedDevice* TrayDevice::knownChild(const Address& address) const {
    IConnectedDeviceGroup* found = nullptr;
    m_extension->getConnectedDevices(&found);
    const Owned<IConnectedDeviceGroup> group(found);
    while (IConnectedDevice* const known = group ? group->getConnectedDevice() : nullptr) {
        const Owned<IConnectedDeviceAddress> its(known->getAddress());
        if (its && its->isEqual(address.get())) return known;
    }
    return nullptr;
}

bool TrayDevice::childConnected(const Address& address) {
    if (!m_extension || (child && child->address->contains(address.get()))) return false;
    IConnectedDevice* connected = nullptr;
    if (m_extension->getConnectedDevice(address.get(), &connected) != DM_RESULT_SUCCESS || !connected)
        return false;
    const std::wstring childName = textOf(*connected, &IConnectedDevice::getProductName);
    if (boost::iequals(childName, L"usb")) {
        connected->Release();
        return false;
    }
    const int productId = connected->getProductID();
    if (!DeviceTest::IsConnectedDeviceSupport(productId)) return false;

    if (IConnectedDevice* const earlier = child ? knownChild(child->address) : nullptr)
        earlier->unregisterCallback(&m_childCallbacks);
    child = Child{{childName, productId}, address, showsMuteAlert(*connected)};
    connected->registerCallback(&m_childCallbacks);
    return true;
}

bool TrayDevice::childDisconnected(const Address& address) {
    if (!m_extension) return false;
    if (IConnectedDevice* const known = knownChild(address)) {
        known->unregisterCallback(&m_childCallbacks);
        known->Release();
    }
    if (!child || !child->address->isEqual(address.get())) return false;
    child.reset();
    return true;
}

// --- Callbacks --------------------------------------------------------------------------------------------

void TrayDevice::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    m_events.onHeadsetState(m_path, args);
}

void TrayDevice::onHeadsetStateChanged(const DeviceListenerEventArgs& args) {
    const bool isMuted = args.headsetStateChange == HS_STATE_CHANGE_MUTE_ON;
    if (isMuted || args.headsetStateChange == HS_STATE_CHANGE_MUTE_OFF) m_events.onMute(m_path, isMuted);
}

void TrayDevice::onBaseStateChanged(const DeviceListenerEventArgs& args) {
    if (args.baseStateChange == BASE_STATE_CHANGE_HEADSET_CONNECTED)
        LOG_DEBUG("BASE_STATE_CHANGE_HEADSET_CONNECTED");
    else if (args.baseStateChange == BASE_STATE_CHANGE_HEADSET_DISCONNECTED)
        LOG_DEBUG("BASE_STATE_CHANGE_HEADSET_DISCONNECTED");
}

void TrayDevice::ConnectedDeviceCallbaks::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    m_owner.m_events.onChildState(m_owner.m_path, args.state);
}

void TrayDevice::ConnectedDeviceCallbaks::tell(IConnectedDeviceAddress* address, bool isConnected) {
    if (!address) return;
    m_owner.m_events.onChildLink(m_owner.m_path, Address(address->clone(), IDisposableDeleter()),
                                 isConnected);
}

} // namespace ClientHost
