#include "DeviceManager/SecondGeneration/Settings/WQDeviceSettings.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "DeviceManager/SecondGeneration/Settings/WQExchanges.h"

#include <string>

using namespace WQAccessors;

namespace {

constexpr uint16_t kFirmwareVersion = 0x0A04;
constexpr uint16_t kBandwidths = 0x0F04;

template <typename How>
DMResult guarded(const Link& link, auto&... arguments) {
    return DM_xcptnet([&] { return How::run(link, arguments...); });
}

} // namespace

// clang-format off
#define WQ_PLAIN_API(...) __VA_ARGS__
#define WQ_PLAIN_NO(...)
#define WQ_PLAIN_OWN WQ_PLAIN_API
#define WQ_AFTER_COMMA(...) __VA_OPT__(,) __VA_ARGS__

#define WQ_PLAIN_FORM(name, CONST, plain, host, child, params, args, ...) \
    WQ_PLAIN_##plain(DMResult WQDeviceSettings::name params CONST { return name##X WQ_WITH(args, Target()); })

#define WQ_FILE_ACCESSOR WQ_PLAIN_FORM
#define WQ_ACCESSOR(name, CONST, plain, host, child, params, args, ...)              \
    DMResult WQDeviceSettings::name##X WQ_WITH(params, const Target& target) CONST { \
        FUNCLOG;                                                                     \
        return guarded<__VA_ARGS__>(Link{*this, target} WQ_AFTER_COMMA args);        \
    }                                                                                \
    WQ_PLAIN_FORM(name, CONST, plain, host, child, params, args, )
#include "DeviceManager/SecondGeneration/Settings/WQAccessorList.inc"
// clang-format on

DMResult WQDeviceSettings::getMuteTone(eDeviceRingTone& value) const {
    MuteTone tone{};
    const DMResult result = getMuteTone(tone);
    if (result == DM_RESULT_SUCCESS) value = static_cast<eDeviceRingTone>(tone);
    return result;
}

DMResult WQDeviceSettings::setMuteTone(eDeviceRingTone value) {
    return setMuteTone(static_cast<MuteTone>(value));
}

std::wstring WQDeviceSettings::getFirmwareVersionX(VersionType, const Target& target) const {
    FUNCLOG;
    uint16_t first = 0;
    uint16_t version = 0;
    const DMResult result =
        guarded<Read<kFirmwareVersion, As<uint16_t, uint16_t>>>({*this, target}, first, version);
    return result == DM_RESULT_SUCCESS ? std::to_wstring(version) : std::wstring();
}

AudioBandwidth WQDeviceSettings::getAudioBandwidth(LineType line) const {
    FUNCLOG;
    ByteArray lines;
    guarded<Read<kBandwidths, As<ByteArray>>>({*this, {}}, lines);
    const auto index = static_cast<size_t>(line);
    if (index > LINE_TYPE_MOBILE || index >= lines.size()) return AUDIO_BANDWIDTH_UNKNOWN;
    return static_cast<AudioBandwidth>(lines[index]);
}

DMResult WQDeviceSettings::setData(CustomData kind, const uint8_t* data, int32_t length) {
    auto* const settings = interfaceOf<IDeviceSettings>(DeviceDecorator(device()).getHostCommand());
    return settings ? settings->setData(kind, data, length) : DM_RESULT_FAIL;
}
