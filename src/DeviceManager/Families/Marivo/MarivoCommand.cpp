#include "DeviceManager/Families/Marivo/MarivoCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/VersionText.h"

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

namespace {

struct Line {
    uint16_t active; ///< input button
    uint16_t hold;   ///< feature button
};

// clang-format off
/// The index is the `LineType`.
constexpr Line kLines[] = {
    {VendorUsage::kPSTNLink,   VendorUsage::kPSTNHold},
    {VendorUsage::kVOIPLink,   VendorUsage::kVOIPHold},
    {VendorUsage::kMobileLink, VendorUsage::kMobileHold},
};
// clang-format on

const Line* findLine(LineType line) {
    return line >= LINE_TYPE_PSTN && line <= LINE_TYPE_MOBILE ? &kLines[line] : nullptr;
}

/// Bytes 1 and 2 of a report to the paired phone.
enum PhoneCommand : uint8_t { CallStatus = 0x5F, CallControl = 0x61 };
enum CallControlCode : uint8_t { Answer = 0, End = 2, Dial = 3 };

constexpr VersionType kVersionType6 = static_cast<VersionType>(6);

/// The version that the base station reports for a part that is not there.
constexpr uint32_t kNone = 0xFFFF;

} // namespace

// ---- Audio and lines

DMResult MarivoCommand::getAudioState(AudioState& state) const {
    FUNCLOG;
    state = AUDIO_STATE_UNKNOWN;
    return DM_xcptnet([&] {
        uint32_t link = 0;
        if (const DMResult result = getFeatureValue(VendorUsage::kAudioLinkState, link)) return result;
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
    if (!hasButton(VendorUsage::kMute, ReportTypeOutput)) return DM_RESULT_FAIL;
    return DM_xcptnet([&] { return setOutputUsage(VendorUsage::kMute, mute); });
}

DMResult MarivoCommand::setActiveLink(LineType line, bool active) {
    FUNCLOG;
    return DM_xcptnet([&] {
        switch (line) {
        case LINE_TYPE_PSTN:
            return setOutputUsage(VendorUsage::kPSTNAudio, active);
        case LINE_TYPE_VOIP:
            return setOutputUsage(VendorUsage::kAudioLink, active);
        case LINE_TYPE_MOBILE:
            return setOutputValue(VendorUsage::kMobileAudio, active);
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
    return DM_xcptnet([&] { return getInputUsage(VendorUsage::kMobileConnected, connected); });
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
    if (!hasButton(VendorUsage::kAudioLocation, ReportTypeInput)) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] {
        bool handset = false;
        const DMResult result = getInputUsage(VendorUsage::kAudioLocation, handset);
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
    return DM_xcptnet([&] { return getInputUsage(VendorUsage::kDECTMode, on); });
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
        if (const DMResult result = getReportIdForUsage(VendorUsage::kCommandReport, ReportTypeInput, id))
            return result;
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

/// `type` must lie between VERSION_TYPE_BASE and kVersionType6.
DMResult MarivoCommand::GetFirmwareVersion(VersionType type, std::wstring& version) const {
    static constexpr uint16_t usages[] = {VendorUsage::kBaseVersion, VendorUsage::kRemoteVersion,
                                          VendorUsage::kBluetoothVersion, VendorUsage::kTuningVersion,
                                          VendorUsage::kPICVersion};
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
