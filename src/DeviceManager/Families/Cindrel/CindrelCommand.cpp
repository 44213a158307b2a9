#include "DeviceManager/Families/Cindrel/CindrelCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/VersionText.h"

#include <string>

DMResult CindrelCommand::setRing(bool on) {
    FUNCLOG;
    return DM_xcptnet(
        [&] { return writeRinger(on) == DM_RESULT_SUCCESS ? DM_RESULT_SUCCESS : DM_RESULT_FAIL; });
}

DMResult CindrelCommand::getAudioState(AudioState& state) const {
    FUNCLOG;
    state = AUDIO_STATE_MONOOFF;
    return DM_xcptnet([&] {
        bool on = false;
        if (const DMResult result = m_features.readButton(VendorUsage::kAudioLink, on)) return result;
        if (on) state = AUDIO_STATE_MONOON;
        m_audioState = state;
        return DM_RESULT_SUCCESS;
    });
}

DMResult CindrelCommand::setAudioState(AudioState state) {
    FUNCLOG;
    if (state == m_audioState) return DM_RESULT_FAIL;
    return DM_xcptnet([&] {
        const DMResult result = m_features.writeButton(VendorUsage::kAudioLink, state == AUDIO_STATE_MONOON);
        if (result == DM_RESULT_SUCCESS) m_audioState = state;
        return result;
    });
}

DMResult CindrelCommand::registerCommand(RegistrationType type) {
    FUNCLOG;
    // The device has a single sign-on switch. A short-lived user, such as a settings read, must not switch it
    // off under the call manager.
    if (type == REGISTRATION_ATTACH || type == REGISTRATION_DETACH) return DM_RESULT_SUCCESS;
    const bool on =
        type == REGISTRATION_SIGNON || type == REGISTRATION_EXSIGN || type == REGISTRATION_EXSIGNCM;
    return DM_xcptnet([&] { return m_features.writeButton(VendorUsage::kSimpleSignOn, on); });
}

DMResult CindrelCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    if (type != VERSION_TYPE_BASE && type != VERSION_TYPE_REMOTE) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] {
        std::wstring version;
        const DMResult result = readVersion(type, version);
        return result == DM_RESULT_SUCCESS ? copyText(version, text, length) : result;
    });
}
