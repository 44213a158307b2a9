#include "DeviceManager/Families/Chimehall/ChimehallCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/VersionText.h"
#include "Portico/Clock.h"

#include <chrono>
#include <string>

using namespace std::chrono_literals;

namespace {

constexpr size_t kVersionLength = 5;

} // namespace

DMResult ChimehallCommand::setRing(bool on) {
    FUNCLOG;
    return DM_xcptnet([&] {
        if (!on) return writeRinger(false);
        // The device rings when the usage changes from off to on, so it is cleared first.
        Platform::sleepFor(100ms);
        const DMResult result = writeRinger(false);
        return result == DM_RESULT_SUCCESS ? writeRinger(true) : result;
    });
}

DMResult ChimehallCommand::getAudioState(AudioState& state) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        bool on = false;
        const DMResult result = m_features.readButton(VendorUsage::kAudioLink, on);
        if (result == DM_RESULT_SUCCESS) state = on ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF;
        return result;
    });
}

DMResult ChimehallCommand::setAudioState(AudioState state) {
    FUNCLOG;
    if (state != AUDIO_STATE_MONOON && state != AUDIO_STATE_MONOOFF) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet(
        [&] { return m_features.writeButton(VendorUsage::kAudioLink, state == AUDIO_STATE_MONOON); });
}

DMResult ChimehallCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    if (!text) return DM_RESULT_ILLEGAL_ARGUMENT;
    return DM_xcptnet([&] {
        switch (type) {
        case VERSION_TYPE_USB:
            return copyText(longtowstr(m_device->getVersionNumber(), 16), text, length, DM_RESULT_FAIL);
        case VERSION_TYPE_BASE:
        case VERSION_TYPE_REMOTE: {
            if (length <= kVersionLength) return DM_RESULT_BUFFER_TOO_SMALL;
            std::wstring version;
            if (const DMResult result = readVersion(type, version)) return result;
            return copyText(version.substr(0, kVersionLength), text, length);
        }
        default:
            return DM_RESULT_NOT_SUPPORTED;
        }
    });
}
