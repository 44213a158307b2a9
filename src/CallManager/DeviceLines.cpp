#include "CallManager/DeviceLines.h"

#include "Api/Devices/IDeviceListener.h"
#include "CallManager/DeviceInfo.h"

#include <algorithm>

namespace Corvex {

namespace {

std::optional<LineState> askAudioLink(const IDeviceListener& device) {
    AudioLinkState link{};
    DMResult result = device.getAudioLinkState(link);
    if (result == DM_RESULT_NOT_SUPPORTED) {
        AudioState audio = AUDIO_STATE_UNKNOWN;
        result = device.getAudioState(audio);
        link = audio == AUDIO_STATE_MONOON    ? AUDIO_LINK_STATE_ESTABLISHED
               : audio == AUDIO_STATE_MONOOFF ? AUDIO_LINK_STATE_IDLE
                                              : AUDIO_LINK_STATE_PENDING;
    }
    if (result == DM_RESULT_SUCCESS && link == AUDIO_LINK_STATE_ESTABLISHED) return LineState::Active;
    if (result == DM_RESULT_SUCCESS && link == AUDIO_LINK_STATE_IDLE) return LineState::Idle;
    return std::nullopt;
}

std::optional<LineState> askLine(IDeviceListener& device, ::LineType line) {
    bool isHeld = false;
    bool isActive = false;
    const DMResult hold = device.getHoldState(line, isHeld);
    if (hold != DM_RESULT_SUCCESS && hold != DM_RESULT_NOT_SUPPORTED) return std::nullopt;
    if (device.isLineActive(line, isActive) != DM_RESULT_SUCCESS) return std::nullopt;
    if (isHeld) return LineState::Held;
    return isActive ? LineState::Active : LineState::Idle;
}

} // namespace

LineStates askLines(IDevice* device, LineKind kind) {
    LineStates lines;
    IDeviceListener* const listener = listenerOf(device);
    if (!listener || kind == LineKind::Own) return lines;
    lines[LINE_TYPE_VOIP] =
        kind == LineKind::AudioLink ? askAudioLink(*listener) : askLine(*listener, LINE_TYPE_VOIP);
    if (kind == LineKind::Several)
        for (const ::LineType line : {LINE_TYPE_PSTN, LINE_TYPE_MOBILE})
            lines[line] = askLine(*listener, line);
    return lines;
}

std::optional<LineState> neededState(::LineType line, const LineStates& lines,
                                     const std::vector<ptCall>& calls, bool mustClose) {
    const std::optional<LineState> state = lines[line];
    if (!state) return std::nullopt;
    const bool isComputers = line == LINE_TYPE_VOIP;
    const auto isTalking = [](const ptCall& call) {
        return call->m_state == INTERNAL_CALL_STATE_CONNECTED && call->m_audioRoute == ToHeadset;
    };
    const auto isHeld = [](const ptCall& call) { return call->m_state == INTERNAL_CALL_STATE_HOLD; };

    if (std::ranges::any_of(calls, isTalking)) {
        // Where another line is open, the user has switched by hand. Only the user opens a phone's line.
        const bool mayOpen =
            std::ranges::count(lines, LineState::Active) == 0 && (isComputers || state == LineState::Held);
        return mayOpen ? std::optional(LineState::Active) : std::nullopt;
    }
    if (std::ranges::any_of(calls, isHeld))
        return state == LineState::Active ? std::optional(LineState::Held) : std::nullopt;
    const bool closes = isComputers && calls.empty() && mustClose && state != LineState::Idle;
    return closes ? std::optional(LineState::Idle) : std::nullopt;
}

} // namespace Corvex
