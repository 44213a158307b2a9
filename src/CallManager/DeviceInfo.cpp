#include "CallManager/DeviceInfo.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/ProductIds.h"

namespace Corvex {

namespace {

bool supports(IDevice* device, FeatureType feature) {
    const IHostCommand* const command = hostCommandOf(device);
    return command && command->isSupported(feature);
}

/// The path changes with the socket, so it serves only without a serial number.
std::wstring identityOf(IDevice& device, const std::wstring& path) {
    const std::wstring serialNumber = DeviceDecorator(&device).getSerialNumber();
    return serialNumber.empty() ? path : std::to_wstring(device.getProductID()) + L" " + serialNumber;
}

} // namespace

// clang-format off
bool isGorvathDevice(IDevice* device)        { return isIn(ProductSet::kGorvath, device->getProductID()); }
bool isOstrelDevice(IDevice* device)         { return isIn(ProductSet::kOstrelCallHandling, device->getProductID()); }
bool isVt6Device(IDevice* device)            { return isIn(ProductSet::kVt6, device->getProductID()); }
bool isOrrinDevice(IDevice* device)          { return isIn(ProductSet::kOrrin, device->getProductID()); }
bool isMarivoDevice(IDevice* device)         { return isIn(ProductSet::kMarivo, device->getProductID()); }
bool isMultiInterfaceDevice(IDevice* device) { return supports(device, FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT); }
// clang-format on

IDeviceListener* listenerOf(IDevice* device) {
    IDeviceListener* listener = nullptr;
    if (device) device->getDeviceListener(&listener);
    return listener;
}

IHostCommand* hostCommandOf(IDevice* device) {
    IHostCommand* command = nullptr;
    if (device) device->getHostCommand(&command);
    return command;
}

IDeviceExt* extensionOf(IDevice* device) {
    IDeviceManager* const manager = device ? device->getDeviceManager() : nullptr;
    return manager ? interfaceOf<IDeviceExt>(manager->getDeviceExtension(device, false)) : nullptr;
}

bool hasPhoneLines(IDevice* device) {
    return isMarivoDevice(device) || isMultiInterfaceDevice(device);
}

bool takesNoPartInCalls(IDevice* device) {
    return supports(device, FEATURE_TYPE_BT_HEADSET) || supports(device, FEATURE_TYPE_NO_CALL_CONTROL);
}

DeviceInfo::DeviceInfo(std::shared_ptr<IDevice> device)
    : m_iDevice(std::move(device)), m_path(DeviceDecorator(m_iDevice.get()).getDevicePath()),
      m_identity(identityOf(*m_iDevice, m_path)) {
    m_isGorvath = isGorvathDevice(m_iDevice.get());
    m_isOrrin = isOrrinDevice(m_iDevice.get());
    m_isMarivo = isMarivoDevice(m_iDevice.get());
    m_isVt6 = isVt6Device(m_iDevice.get());
    m_isHid2 = supports(m_iDevice.get(), FEATURE_TYPE_HID2);
    m_isMultiInterface = isMultiInterfaceDevice(m_iDevice.get());
}

LineKind DeviceInfo::lineKind() const {
    if (m_isGorvath) return LineKind::Own;
    if (m_isMarivo || (m_isHid2 && m_isMultiInterface)) return LineKind::Several;
    return m_isHid2 ? LineKind::Computer : LineKind::AudioLink;
}

bool DeviceInfo::mayHaveOpenLink() const {
    return m_mayBeOpen || m_isMultiInterface || m_isMarivo || m_isGorvath;
}

bool DeviceInfo::isMuted() const {
    bool muted = false;
    const IDeviceListener* const own = listener();
    if (own) own->getMute(muted);
    return muted || (own && own->ignoresMute());
}

bool DeviceInfo::isJustOpened() const {
    const IDeviceListener* const own = listener();
    return m_wasMuted && !isMuted() && own && !own->hasLostMute();
}

std::optional<bool> DeviceInfo::audioWishOfOthers() const {
    const IDeviceListener* const own = listener();
    const AudioCommand last = own ? own->lastAudioCommand() : AudioCommand{};
    if (last.number == m_audioCommand) return std::nullopt;
    return last.state == AUDIO_STATE_MONOON;
}

void DeviceInfo::overruleOthers() {
    if (const IDeviceListener* const own = listener()) m_audioCommand = own->lastAudioCommand().number;
}

void DeviceInfo::closeLine(LineType line) const {
    /// The time that a base needs after taking a line off hold before it can close the line.
    constexpr auto kAfterUnholding = std::chrono::milliseconds(200);
    IDeviceListener* const lines = listener();
    if (!lines) return;
    bool isHeld = false;
    lines->getHoldState(line, isHeld);
    if (isHeld) {
        lines->hold(line, false);
        Platform::sleepFor(kAfterUnholding);
    }
    lines->setActiveLink(line, false);
}

} // namespace Corvex
