#include "DeviceManager/FirstGeneration/BaseDisplayHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/VersionText.h"

DMResult BaseDisplayHostCommand::setAudioState(AudioState state) {
    FUNCLOG;
    return writeAudioState(state);
}

DMResult BaseDisplayHostCommand::registerCommand(RegistrationType type) {
    FUNCLOG;
    if (const DMResult result = BaseHostCommand::registerCommand(type)) return result;
    const bool signsOn =
        type == REGISTRATION_SIGNON || type == REGISTRATION_EXSIGN || type == REGISTRATION_EXSIGNCM;
    return signsOn ? DM_xcptnet([&] { return startDisplay(); }) : DM_RESULT_SUCCESS;
}

DMResult BaseDisplayHostCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    if (type != VERSION_TYPE_USB && type != VERSION_TYPE_BASE) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet(
        [&] { return copyText(longtowstr(m_device->getVersionNumber(), 16), text, length, DM_RESULT_FAIL); });
}

DMResult BaseDisplayHostCommand::setEnableDisplay(bool on) {
    return writeButton(VendorUsage::kDisplay, on);
}

DMResult BaseDisplayHostCommand::getEnableDisplay(bool& on) const {
    return readButton(VendorUsage::kDisplay, on);
}
