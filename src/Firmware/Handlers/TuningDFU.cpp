#include "Firmware/Handlers/TuningDFU.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Api/Firmware/HandlerReports.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/TuningAudio.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

enum Command : uint8_t { Write = 0x19, ReadBack = 0x1A, Complete = 0x3F };
constexpr size_t kHeadBytes = 4;
constexpr size_t kLongestRun = 16; ///< on kSecondGenerationPage; other devices take one byte at a time

constexpr int kWriteAttempts = 3;
constexpr int kReadBackAttempts = 10;
constexpr int kLinkAttempts = 5;
constexpr int kLinkPolls = 50;

constexpr const wchar_t* kWriteError = L"Errors occurred while writing tuning parameters.";
constexpr const char* kLinkStates[] = {"idle", "pending", "established", "failed", "release pending", "lost"};

std::vector<uint8_t> writeMessage(const TuningFile::Run& run) {
    std::vector<uint8_t> message{Write, static_cast<uint8_t>(run.address >> 8),
                                 static_cast<uint8_t>(run.address), static_cast<uint8_t>(run.values.size())};
    std::ranges::copy(run.values, std::back_inserter(message));
    return message;
}

/// Returns the type of the base's headset, or nothing when the base cannot be opened.
std::optional<int> headsetTypeAt(const std::wstring& path) {
    return xcptnet(std::nullopt, [&]() -> std::optional<int> {
        OwnedDeviceDecorator base(path);
        return DFUHelper::DFUDevice::GetHeadsetID(base, 0);
    });
}

AudioLinkState nextLinkState(IDeviceListener& listener) {
    Platform::sleepFor(100ms);
    AudioLinkState state = AUDIO_LINK_STATE_IDLE;
    listener.getAudioLinkState(state);
    const auto index = static_cast<size_t>(state);
    LOG_DEBUG("Audio link state: %s", index < std::size(kLinkStates) ? kLinkStates[index] : "unknown");
    return state;
}

bool enable_audio_link(IDeviceListener& listener) {
    listener.setAudioState(AUDIO_STATE_MONOOFF);
    const AudioLinkState before = nextLinkState(listener);
    if (before != AUDIO_LINK_STATE_IDLE && before != AUDIO_LINK_STATE_RELEASE_PENDING) return false;
    listener.setAudioState(AUDIO_STATE_MONOON);
    for (int poll = 0; poll < kLinkPolls; ++poll)
        if (nextLinkState(listener) == AUDIO_LINK_STATE_ESTABLISHED) return true;
    return false;
}

} // namespace

TuningDFU::TuningDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager)
    : PipeDFU(std::move(devicePath), std::move(fileName), deviceManager, DFU_EVENT_READ_BACK) {}

void TuningDFU::RunUpdate() {
    FUNCLOG;
    if (const wchar_t* const error = update())
        sendFailure(error);
    else
        OnProgress(
            HandlerReports::completed(L"Tuning parameter update completed.", m_productName, m_fileName));
}

const wchar_t* TuningDFU::update() {
    if (!process_firmware_file()) return L"Tuning parameter file not found";
    read_file();
    const auto file = TuningFile::parse({m_firmware.begin(), m_firmware.end()});
    if (!file) return L"Unable to read tuning parameter file";
    LOG_INFO("Tuning file version: %c%c", file->version.values[1], file->version.values[0]);

    const Device base = attach_device() ? device() : nullptr;
    return base ? tune(*base, *file) : FWUInfo::AttachFail;
}

const wchar_t* TuningDFU::tune(IDevice& base, const TuningFile& file) {
    const DeviceDecorator parts(&base);
    IDeviceListener* listener = nullptr;
    base.getDeviceListener(&listener);
    auto* const advanced = interfaceOf<IAdvanceSettings>(parts.getHostCommand());
    const auto settings = deviceSettings();
    const DeviceCaps* const caps = parts.getDeviceAttributes()->GetDeviceCaps();
    if (!listener || !advanced || !settings || !caps) return FWUInfo::AttachFail;

    m_productName = parts.getProductName();
    OnProgress(HandlerReports::started(L"Tuning parameter update started.", base.getProductID(),
                                       base.getVendorID(), m_productName, m_fileName));
    const std::optional<int> headset = headsetTypeAt(m_devicePath);
    // A base that was unplugged also reports no headset.
    if (!headset || !device()) return FWUInfo::AttachFail;
    if (*headset == HEADSET_TYPE_UNKNOWN || *headset == DFUHelper::DFUDevice::kNoHeadset)
        return L"Headset not found";
    const bool takesRuns = caps->UsagePage == kSecondGenerationPage;
    if (takesRuns && caps->OutputReportByteLength < kHeadBytes + kLongestRun) return kWriteError;

    TuningAudio audio(*listener, *advanced, *settings);
    if (!enable_audio_link_wait(*listener)) return L"Unable to bring up audio link";
    if (!write_tuning_file(file, takesRuns ? kLongestRun : 1)) return kWriteError;
    return audio.restore() ? nullptr : L"Unable to restore the audio settings";
}

bool TuningDFU::enable_audio_link_wait(IDeviceListener& listener) const {
    for (int attempt = 0; attempt < kLinkAttempts && device(); ++attempt) {
        Platform::sleepFor(1s);
        if (enable_audio_link(listener)) return true;
    }
    return false;
}

bool TuningDFU::write_tuning_file(const TuningFile& file, size_t longestRun) {
    size_t written = 0;
    for (const TuningFile::Run& run : file.runs(longestRun)) {
        if (!write_and_verify_line_with_retries(writeMessage(run))) {
            LOG_ERROR("Failed to write tuning file data.");
            return false;
        }
        written += run.values.size();
        const auto percentage = static_cast<int32_t>(written * 100 / file.bytes.size());
        OnProgress(makeFWUEventArgs(percentage, FWUInfo::Writing, DFU_PHASE_WRITING));
    }
    Message message = writeMessage(file.version);
    if (!write_and_verify_line_with_retries(message)) {
        LOG_ERROR("Failed to write tuning file version.");
        return false;
    }
    message.front() = Complete;
    message.resize(kHeadBytes + 1);
    send(CUSTOM_DATA_HID_PIPE, message);
    Platform::sleepFor(1s);
    return true;
}

bool TuningDFU::write_and_verify_line_with_retries(const Message& message) {
    for (int attempt = 0; attempt < kWriteAttempts; ++attempt) {
        if (write_and_verify_line(message)) return true;
        LOG_WARN("Tuning file data verification failed. Retry: %d", attempt);
    }
    return false;
}

bool TuningDFU::write_and_verify_line(const Message& message) {
    if (!send(CUSTOM_DATA_HID_PIPE, message)) return false;
    Platform::sleepFor(500ms);
    Message expected = message;
    expected.front() = ReadBack;
    const Message request = {ReadBack, message[1], message[2], message[3], 0};
    for (int attempt = 0; attempt < kReadBackAttempts; ++attempt) {
        if (const std::optional<Message> answer = readBack(request))
            return answer->size() >= expected.size() &&
                   std::equal(expected.begin(), expected.end(), answer->begin());
        LOG_WARN("Tuning file wait for headset EEPROM data timed out.");
    }
    return false;
}

std::optional<TuningDFU::Message> TuningDFU::readBack(const Message& request) {
    forgetAnswers();
    if (!send(CUSTOM_DATA_HID_PIPE, request)) return {};
    const Platform::TimePoint deadline = Platform::deadlineAfter(1s);
    while (const auto answer =
               awaitAnswer(std::chrono::floor<std::chrono::milliseconds>(deadline - Platform::now()))) {
        const Message report = answer->getReport(); // it begins with its id
        if (report.size() > kHeadBytes && std::equal(&request[0], &request[kHeadBytes], &report[1]))
            return Message(report.begin() + 1, report.end());
    }
    return {};
}
