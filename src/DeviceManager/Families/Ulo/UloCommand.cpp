#include "DeviceManager/Families/Ulo/UloCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/Common/VersionText.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <numeric>
#include <string>
#include <vector>

namespace {

constexpr uint8_t kRequestReport = 0x10;

enum Request : uint8_t {
    AskBaseVersion = 0x90,
    StillHere = 0x98,
    Ring = 0xA0,
    AudioOn = 0xB0,
    AudioOff = 0xB1,
};

} // namespace

UloCommand::UloCommand(IDevice* device) : m_device(device), m_mute(sharedByDevice<DeviceMute>(device)) {
    m_device->getDeviceAttributes(&m_attributes);
}

DMResult UloCommand::setRing(bool on) {
    LOG_INFO("Enter %s enable: %d", __PRETTY_FUNCTION__, on);
    const uint8_t ring = on ? 0x00 : 0xFF;
    return SendOutputRequest({Ring, 0x00, ring, 0x00, 0x00}) ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult UloCommand::getAudioState(AudioState& state) const {
    const bool on = m_audioEnabled;
    LOG_TRACE("UloCommand::getAudioState: audioEnabled= %d", on);
    state = on ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF;
    return DM_RESULT_SUCCESS;
}

DMResult UloCommand::setAudioState(AudioState state) {
    LOG_INFO("Enter %s state: %d", __PRETTY_FUNCTION__, static_cast<int>(state));
    const AudioState other = m_audioEnabled ? AUDIO_STATE_MONOOFF : AUDIO_STATE_MONOON;
    return state == other ? EnableAudio(state == AUDIO_STATE_MONOON) : DM_RESULT_SUCCESS;
}

DMResult UloCommand::EnableAudio(bool on) {
    LOG_INFO("%s enable: %d", __PRETTY_FUNCTION__, on);
    if (!SendOutputRequest({on ? AudioOn : AudioOff, 0x00})) return DM_RESULT_FAIL;
    m_audioEnabled = on;
    return DM_RESULT_SUCCESS;
}

DMResult UloCommand::getMute(bool& muted) const {
    muted = m_mute->known().value_or(false);
    LOG_INFO("UloCommand::getMute:  mute= %d", muted);
    return DM_RESULT_SUCCESS;
}

DMResult UloCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    const int32_t base = m_baseVersion;
    switch (type) {
    case VERSION_TYPE_REMOTE:
        return copyText(L"0.0.0", text, length);
    case VERSION_TYPE_BASE:
        return copyText(std::to_wstring(base ? base : m_device->getVersionNumber()), text, length);
    case VERSION_TYPE_USB:
        return copyText(std::to_wstring(m_device->getVersionNumber()), text, length);
    default:
        return DM_RESULT_NOT_SUPPORTED;
    }
}

void UloCommand::GetFirmwareVersion() {
    if (m_baseVersion == 0) SendOutputRequest({AskBaseVersion});
}

// ---- Signing on

DMResult UloCommand::registerCommand(RegistrationType type) {
    FUNCLOG;
    switch (type) {
    case REGISTRATION_SIGNON:
    case REGISTRATION_EXSIGN:
    case REGISTRATION_EXSIGNCM:
        GetFirmwareVersion();
        return SetSignOn(true);
    case REGISTRATION_SIGNOFF:
        return SetSignOn(false);
    default:
        return DM_RESULT_FAIL;
    }
}

DMResult UloCommand::SetSignOn(bool on) {
    LOG_TRACE("%s enable: %d", __PRETTY_FUNCTION__, on);
    if (on) SendOutputRequest({StillHere});
    const std::lock_guard lock(m_signOnMutex);
    m_signedOn = on;
    if (on)
        m_keepAliveTimer.StartPeriodically([this] { KeepAlive(); }, 1000);
    else
        m_keepAliveTimer.Stop();
    return DM_RESULT_SUCCESS;
}

void UloCommand::KeepAlive() {
    if (m_signedOn) SendOutputRequest({StillHere});
}

// ---- Requests

bool UloCommand::SendOutputRequest(std::initializer_list<uint8_t> request) {
    // The header is the report id and the number of bytes that follow, the check byte included.
    constexpr size_t kHeader = 2;
    const DeviceCaps* const caps = m_attributes ? m_attributes->GetDeviceCaps() : nullptr;
    std::vector<uint8_t> report(caps ? caps->OutputReportByteLength : 0);
    if (kHeader + request.size() >= report.size()) {
        LOG_ERROR("Output buffer size too small");
        return false;
    }
    report[0] = kRequestReport;
    report[1] = static_cast<uint8_t>(request.size() + 1);
    const auto check = std::ranges::copy(request, report.begin() + kHeader).out;
    *check = std::accumulate(request.begin(), request.end(), uint8_t{0}, std::bit_xor<uint8_t>());

    const DMResult result = DM_xcptnet([&] {
        const std::unique_ptr<IDeviceUsage, IDisposableDeleter> output(
            m_attributes->GetDeviceUsage(ReportTypeOutput));
        return output ? output->WriteReport(report.data(), static_cast<int>(report.size())) : DM_RESULT_FAIL;
    });
    return result == DM_RESULT_SUCCESS;
}
