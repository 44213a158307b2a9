#include "DeviceManager/Families/Seaborne/SeaborneHostCommand.h"

#include "Api/Devices/IDevice.h"
#include "DeviceManager/Common/VersionText.h"
#include "DeviceManager/Families/Ostrel/OLMPCommand.h"

#include <string>

namespace {

constexpr int32_t kLastVersionWithoutG616 = 44;

} // namespace

SeaborneHostCommand::SeaborneHostCommand(IDevice* device) : OstrelCommandBase(device) {
    LOG_INFO("Creating Seaborne host command entity");
}

void SeaborneHostCommand::Release() {
    LOG_INFO("Releasing Seaborne host command");
    OstrelCommandBase::Release();
}

DMResult SeaborneHostCommand::registerCommand(RegistrationType type) {
    FUNCLOG;
    if (const DMResult result = OstrelCommandBase::registerCommand(type)) return result;
    std::string text(OLMPCommand::OLMPEnable);
    SetData(reinterpret_cast<uint8_t*>(text.data()), static_cast<int>(text.size()));
    return DM_RESULT_SUCCESS;
}

DMResult SeaborneHostCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    return type == VERSION_TYPE_USB ? copyText(hexadecimal(m_device->getVersionNumber()), text, length)
                                    : DM_RESULT_NOT_SUPPORTED;
}

bool SeaborneHostCommand::isSupported(FeatureType feature) const {
    FUNCLOG;
    switch (feature) {
    case FEATURE_TYPE_ANTI_STARTLE:
    case FEATURE_TYPE_AUDIO_LIMITING:
    case FEATURE_TYPE_DFU:
    case FEATURE_TYPE_AUTO_ANSWER:
    case FEATURE_TYPE_CORDED:
    case FEATURE_TYPE_BATTERY_LEVEL:
    case FEATURE_TYPE_WEARABLE:
    case FEATURE_TYPE_TWA_PERIOD:
    case FEATURE_TYPE_BT_DFU:
        return true;
    case FEATURE_TYPE_G616:
        return m_device->getVersionNumber() > kLastVersionWithoutG616;
    default:
        return false;
    }
}

// clang-format off
DMResult SeaborneHostCommand::getAntiStartleEnabled(bool& on) const { FUNCLOG; return getProtection(FEATURE_TYPE_ANTI_STARTLE, on); }
DMResult SeaborneHostCommand::setAntiStartleEnabled(bool on)        { FUNCLOG; return setProtection(FEATURE_TYPE_ANTI_STARTLE, on); }
DMResult SeaborneHostCommand::getG616Enabled(bool& on) const        { FUNCLOG; return getProtection(FEATURE_TYPE_G616, on); }
DMResult SeaborneHostCommand::setG616Enabled(bool on)               { FUNCLOG; return setProtection(FEATURE_TYPE_G616, on); }
// clang-format on
