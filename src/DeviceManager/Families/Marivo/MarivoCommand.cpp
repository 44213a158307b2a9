#include "DeviceManager/Families/Marivo/MarivoCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "DeviceManager/Common/VersionText.h"

#include <algorithm>

namespace {

constexpr uint16_t kPhoneCommand = 0x30;

struct Line {
    uint16_t active; ///< input button
    uint16_t hold;   ///< feature button
};

/// By LineType.
constexpr Line kLines[] = {
    {0xD3, 0x23},
    {0xD4, 0x22},
    {0xD2, 0x24},
};

const Line* findLine(LineType line) {
    return line >= LINE_TYPE_PSTN && line <= LINE_TYPE_MOBILE ? &kLines[line] : nullptr;
}

/// Bytes 1 and 2 of a report to the paired phone.
enum PhoneCommand : uint8_t { CallStatus = 0x5F, CallControl = 0x61 };
enum CallControlCode : uint8_t { Answer = 0, End = 2, Dial = 3 };

constexpr VersionType kVersionType6 = static_cast<VersionType>(6);

/// A part of the base station that is not there.
constexpr uint32_t kNone = 0xFFFF;

} // namespace

// ---- Audio and lines

DMResult MarivoCommand::getAudioState(AudioState& state) const {
    FUNCLOG;
    state = AUDIO_STATE_UNKNOWN;
    return DM_xcptnet([&] {
        uint32_t link = 0;
        if (const DMResult result = getFeatureValue(0xA5, link)) return result;
        if (link != 0 && link != 2) return DM_RESULT_FAIL;
        state = link == 2 ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF;
        return DM_RESULT_SUCCESS;
    });
}

DMResult MarivoCommand::setAudioState(AudioState state) {
    FUNCLOG;
    return writeAudioState(state);
}

DMResult MarivoCommand::setHeadsetMute(bool mute) {
    FUNCLOG;
    if (!hasButton(0xB5, ReportTypeOutput)) return DM_RESULT_FAIL;
    return DM_xcptnet([&] { return setOutputUsage(0xB5, mute); });
}

DMResult MarivoCommand::setActiveLink(LineType line, bool active) {
    FUNCLOG;
    return DM_xcptnet([&] {
        switch (line) {
        case LINE_TYPE_PSTN:
            return setOutputUsage(0xAC, active);
        case LINE_TYPE_VOIP:
            return setOutputUsage(0xA1, active);
        case LINE_TYPE_MOBILE:
            return setOutputValue(0xAD, active);
        default:
            return DM_RESULT_FAIL;
        }
    });
}

DMResult MarivoCommand::isLineActive(LineType line, bool& active) const {
    FUNCLOG;
    const Line* const found = findLine(line);
    if (!found) return DM_RESULT_ILLEGAL_ARGUMENT;
    return DM_xcptnet([&] { return getInputUsage(found->active, active); });
}

DMResult MarivoCommand::isLineConnected(LineType line, bool& connected) const {
    FUNCLOG;
    if (!findLine(line)) return DM_RESULT_ILLEGAL_ARGUMENT;
    if (line != LINE_TYPE_MOBILE) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] { return getInputUsage(0x34, connected); });
}

DMResult MarivoCommand::hold(LineType line, bool on) {
    FUNCLOG;
    const Line* const found = findLine(line);
    return found ? writeButton(found->hold, on) : DM_RESULT_ILLEGAL_ARGUMENT;
}

DMResult MarivoCommand::getHoldState(LineType line, bool& held) const {
    FUNCLOG;
    const Line* const found = findLine(line);
    return found ? readButton(found->hold, held) : DM_RESULT_ILLEGAL_ARGUMENT;
}

DMResult MarivoCommand::getAudioLocation(AudioLocation& location) const {
    FUNCLOG;
    if (!hasButton(0xC6, ReportTypeInput)) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] {
        bool handset = false;
        const DMResult result = getInputUsage(0xC6, handset);
        if (result == DM_RESULT_SUCCESS) location = handset ? AUDIO_LOCATION_HANDSET : AUDIO_LOCATION_HEADSET;
        return result;
    });
}

// ---- Settings

bool MarivoCommand::isSupported(FeatureType feature) const {
    FUNCLOG;
    switch (feature) {
    case FEATURE_TYPE_DFU:
    case FEATURE_TYPE_AUTO_ANSWER:
    case FEATURE_TYPE_BATTERY_LEVEL:
    case FEATURE_TYPE_HEADSET_CONFERENCE_MODE:
        return true;
    case FEATURE_TYPE_DONGLE:
        return false;
    default:
        return BaseHostCommand::isSupported(feature);
    }
}

DMResult MarivoCommand::getDECTMode(bool& on) const {
    FUNCLOG;
    return DM_xcptnet([&] { return getInputUsage(0xD6, on); });
}

// clang-format off
DMResult MarivoCommand::getAntiStartleEnabled(bool& on) const { FUNCLOG; return getProtection(FEATURE_TYPE_ANTI_STARTLE, on); }
DMResult MarivoCommand::setAntiStartleEnabled(bool on)        { FUNCLOG; return setProtection(FEATURE_TYPE_ANTI_STARTLE, on); }
DMResult MarivoCommand::getG616Enabled(bool& on) const        { FUNCLOG; return getProtection(FEATURE_TYPE_G616, on); }
DMResult MarivoCommand::setG616Enabled(bool on)               { FUNCLOG; return setProtection(FEATURE_TYPE_G616, on); }
// clang-format on

DMResult MarivoCommand::setTWAPeriod(TWAPeriod value) {
    FUNCLOG;
    return writeTWAPeriod(value);
}

// ---- The paired phone

// clang-format off
DMResult MarivoCommand::AnswerMobileCall()    { FUNCLOG; return sendHidPipeData(CallControl, Answer); }
DMResult MarivoCommand::EndMobileCall()       { FUNCLOG; return sendHidPipeData(CallControl, End); }
DMResult MarivoCommand::Redial()              { FUNCLOG; return sendHidPipeData(CallControl, Dial); }
DMResult MarivoCommand::GetMobileCallStatus() { FUNCLOG; return sendHidPipeData(CallStatus, 0); }
// clang-format on

DMResult MarivoCommand::MakeMobileCall(const wchar_t* number, int) {
    FUNCLOG;
    if (!number || !isMobileNumberValid(number)) return DM_RESULT_ILLEGAL_ARGUMENT;
    return sendHidPipeData(CallControl, Dial, number);
}

DMResult MarivoCommand::sendHidPipeData(uint8_t command, uint8_t subCode, const std::wstring& number) {
    constexpr size_t kHeader = 3;
    return DM_xcptnet([&] {
        // The base takes these commands under the id of the input report that brings their answers.
        uint8_t id = 0;
        if (const DMResult result = getReportIdForUsage(kPhoneCommand, ReportTypeInput, id)) return result;
        std::vector<uint8_t> report(getOutputReportSize());
        if (report.size() < kHeader) return DM_RESULT_FAIL;
        if (number.size() > report.size() - kHeader) return DM_RESULT_BUFFER_TOO_SMALL;
        std::ranges::copy(std::initializer_list<uint8_t>{id, command, subCode}, report.begin());
        std::ranges::copy(number, report.begin() + kHeader);
        return writeOutput(report);
    });
}

// ---- Versions

DMResult MarivoCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        if (type == VERSION_TYPE_USB)
            return copyText(hexadecimal(m_device->getVersionNumber()), text, length);
        if (type < VERSION_TYPE_BASE || type > kVersionType6) return DM_RESULT_NOT_SUPPORTED;
        std::wstring version;
        const DMResult result = GetFirmwareVersion(type, version);
        return result == DM_RESULT_SUCCESS ? copyText(version, text, length) : result;
    });
}

/// For the types from VERSION_TYPE_BASE on.
DMResult MarivoCommand::GetFirmwareVersion(VersionType type, std::wstring& version) const {
    static constexpr uint16_t usages[] = {0x84, 0x85, 0x91, 0x8D, 0x86};
    const uint16_t usage = usages[type - VERSION_TYPE_BASE];

    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> input(
        m_attributes ? m_attributes->GetDeviceUsage(ReportTypeInput) : nullptr);
    if (!input) return DM_RESULT_FAIL;
    input->AddUsage(kVendorPage, usage);
    if (const DMResult result = input->ReadInput()) return result;
    uint32_t value = 0;
    if (const DMResult result = input->GetData(kVendorPage, usage, value)) return result;

    const auto byte = [&](int index) { return value >> 8 * index & 0xFF; };
    const bool isAbsent = value == kNone && (type == VERSION_TYPE_REMOTE || type == VERSION_TYPE_TUNING);
    if (isAbsent)
        version = L"0";
    else if (type == VERSION_TYPE_TUNING)
        version = {static_cast<wchar_t>(byte(0)), static_cast<wchar_t>(byte(1))};
    else if (type == VERSION_TYPE_BLUETOOTH)
        version = hexadecimal(byte(3), 2) + L"." + hexadecimal(byte(2), 2) + L"." + hexadecimal(byte(1), 2) +
                  L", " + hexadecimal(byte(0), 2);
    else
        version = hexadecimal(byte(1)) + L"." + hexadecimal(byte(0));
    return DM_RESULT_SUCCESS;
}
