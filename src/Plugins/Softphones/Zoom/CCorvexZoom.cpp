#include "Plugins/Softphones/Zoom/CCorvexZoom.h"

#include "Api/Calls/CallID.h"
#include "Api/Devices/IDevice.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/TypeConverter.h"

#include <chrono>

using namespace std::chrono_literals;

namespace Zoom {
namespace {

constexpr int32_t kCallId = 1;
/// The wait between two searches for the SDK, and between loading it and attaching to it.
constexpr int32_t kWaitMilliseconds = 5000;
/// Zoom reports a hold or a resume also when it was asked for it. What comes later is a click of the user.
constexpr auto kLongestAnswer = 1500ms;

// clang-format off
/// ACCEPT_CALL has no row: Zoom answers when it hears that the call is in progress.
constexpr std::pair<eCallState, ZMAudioCmdData> kCommands[] = {
    {TERMINATE_CALL,   ZM_AUDIO_ON_HOOK},
    {REJECT_CALL,      ZM_AUDIO_ON_HOOK},
    {CALL_IN_PROGRESS, ZM_AUDIO_OFF_HOOK},
    {MUTEON,           ZM_AUDIO_MUTE},
    {MUTEOFF,          ZM_AUDIO_UNMUTE},
    {HOLD_CALL,        ZM_AUDIO_HOLD},
    {RESUME_CALL,      ZM_AUDIO_RESUME},
};
// clang-format on

} // namespace

CCorvexZoom::CCorvexZoom()
    : TesselPlugin({kId, PluginName::Zoom, {PluginExecutable::Zoom}}, &ProcWatcher_Callback<CCorvexZoom>) {}

bool CCorvexZoom::OnSoftphoneAttach(int32_t& retryInterval) {
    FUNCLOG;
    retryInterval = kWaitMilliseconds;
    if (!m_connector) {
        // A loaded SDK is attached to at the next attempt. Waiting here would hold up the end of the program.
        m_connector = ZoomAPIConnector::setup(*this);
        return false;
    }
    m_connector->attach();
    if (RegisterAudioDevice())
        LOG_DEBUG("Successfuly register audio device");
    else
        LOG_ERROR("Failed to register audio device");
    return true;
}

void CCorvexZoom::OnSoftphoneDetach() {
    FUNCLOG;
    m_connector.reset();
    m_incomingPending = false;
}

bool CCorvexZoom::RegisterAudioDevice() {
    FUNCLOG;
    const std::shared_ptr<IDevice> device = activeDevice();
    wchar_t name[256] = {};
    if (!m_connector || !device || device->getProductName(name, std::size(name)) == DM_RESULT_FAIL)
        return false;
    m_productId = device->getProductID();
    return m_connector->setDevice(name, Converter::ConvertToHexFormattedStr(m_productId));
}

void CCorvexZoom::OnSessionCallStateChanged(const CallStateEventArgs& args) {
    FUNCLOG;
    if (!m_connector) return;
    for (const auto& [state, command] : kCommands) {
        if (state != args.callState) continue;
        if (state == HOLD_CALL || state == RESUME_CALL) {
            m_askedFor = command;
            m_askedAt = Platform::now();
        }
        m_connector->sendCommand(command, m_productId);
    }
}

void CCorvexZoom::audioCommandCallback(ZMAudioCmdData command) {
    const std::shared_ptr<ICallCommand> calls = callCommand();
    if (!calls) return;
    Corvex::CallID call(kCallId);
    switch (command) {
    case ZM_AUDIO_RINGING:
        m_incomingPending = true;
        calls->incomingCall(&call, nullptr, RING_TONE_UNKNOWN, ToHeadset);
        break;
    case ZM_AUDIO_OFF_HOOK:
        // Zoom may not have reported the end of the call before.
        m_incomingPending.exchange(false) ? calls->answeredCall(&call)
                                          : calls->outgoingCall(&call, nullptr, ToHeadset);
        break;
    case ZM_AUDIO_ON_HOOK:
        m_incomingPending = false;
        calls->terminateCall(&call);
        break;
    case ZM_AUDIO_MUTE:
    case ZM_AUDIO_UNMUTE:
        calls->muteCall(command == ZM_AUDIO_MUTE);
        break;
    case ZM_AUDIO_HOLD:
    case ZM_AUDIO_RESUME:
        if (Platform::now() < m_askedAt.load() + kLongestAnswer) {
            if (command == m_askedFor)
                m_askedAt = Platform::TimePoint{}; // What follows the answer is a click.
            break;
        }
        command == ZM_AUDIO_HOLD ? calls->holdCall(&call) : calls->resumeCall(&call);
        break;
    default:
        break;
    }
}

} // namespace Zoom
