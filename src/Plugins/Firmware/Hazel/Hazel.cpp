#include "Plugins/Firmware/Hazel/Hazel.h"

#include "Api/Devices/IDSPTuningCommand.h"
#include "Base/Trace.h"
#include "Plugins/Firmware/Common/ByCable/HostCommandOf.h"
#include "Portico/Clock.h"
#include "Protocols/WQEncoder/WQPacket.h"

#include <boost/endian/conversion.hpp>

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr size_t kHeaderSize = 16;
// Words of the header.
constexpr size_t kDataWords = 4;
constexpr size_t kWordsInBlock = 5;

/// In a packet, a block follows the address, the command's id, the length and three words of its own.
constexpr size_t kLongestBlock = WQPacket::kMaxLength - 14;

// Words of the answers.
constexpr size_t kValue = 1; ///< the token, the count, the checksum's error, or the id that has failed
constexpr size_t kErrorCode = 2;
constexpr size_t kEntryBlocks = 5;
constexpr size_t kEntryToken = 6;

constexpr uint16_t kErrorAnswer = 0x00FF;
constexpr uint16_t kNoDirectory = 0xFFFF;
constexpr uint32_t kLongestAnswer = 128;
constexpr uint32_t kAnswerWaitMs = 8000;

std::vector<uint16_t> wordsOf(const uint8_t* bytes, size_t size) {
    std::vector<uint16_t> words;
    for (size_t at = 0; at + 1 < size; at += 2)
        words.push_back(boost::endian::load_little_u16(bytes + at));
    return words;
}

} // namespace

Hazel::Hazel(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
             IDeviceManagerInternal*, const AdditionalFWParams*)
    : TiHandler("Hazel", L"Tuning", devicePath, fileName, deviceManager) {}

bool Hazel::setClearTuningFileDirectory() {
    m_clearsDirectory = true;
    return true;
}

void Hazel::update() {
    constexpr const wchar_t* kWriteFailed = L"Write tuning file is failed.";
    if (!process_tuning_file()) return report_error(L"Process tuning file is failed.");
    if (!extract_tuning_file_header()) {
        LOG_ERROR("Hazel:extract_tuning_file_header failed");
        return report_error(kWriteFailed);
    }
    if (!attach_device(m_devicePath)) return report_error(L"Could not attach to device.");
    report_start();
    const bool isWritten = write_tuning_file();
    detach_device();
    isWritten ? report_success() : report_error(kWriteFailed);
}

bool Hazel::process_tuning_file() {
    if (!fileExists()) return fail("Hazel:process_tuning_file: Tuning file is not found");
    m_file = readFile();
    return !m_file.empty() || fail("Hazel:process_tuning_file: Tuning file can't be read");
}

bool Hazel::extract_tuning_file_header() {
    if (m_file.size() < kHeaderSize) return false;
    m_header = wordsOf(m_file.data(), kHeaderSize);
    const size_t words = m_header[kDataWords], inBlock = m_header[kWordsInBlock];
    if (inBlock == 0 || inBlock > words || 2 * inBlock > kLongestBlock ||
        m_file.size() != kHeaderSize + 2 * words)
        return false;
    m_blockCount = static_cast<uint16_t>((words + inBlock - 1) / inBlock);
    return true;
}

bool Hazel::attach_device(const std::wstring& path) {
    detach_device();
    OwnedDevice device = lookUp(path);
    m_tuning = device ? hostCommandOf<IDSPTuningCommand>(*device) : nullptr;
    if (!m_tuning) return false;
    m_device = std::move(device);
    m_device->attach();
    hostCommandOf(*m_device)->registerCommand(REGISTRATION_ATTACH);
    m_tuning->setDFULock(true);
    return true;
}

void Hazel::detach_device() {
    if (!m_device) return;
    m_device->detach();
    std::exchange(m_tuning, nullptr)->setDFULock(false);
    hostCommandOf(*m_device)->registerCommand(REGISTRATION_DETACH);
    m_device.reset();
}

// --- The steps ---------------------------------------------------------------------------------------------

bool Hazel::write_tuning_file() {
    // clang-format off
    constexpr std::pair<bool (Hazel::*)(), const char*> kSteps[] = {
        {&Hazel::init_tuning_interface,       "Hazel:init_tuning_interface failed"},
        {&Hazel::clear_tuning_file_directory, "Hazel:clear_tuning_file_directory failed"},
        {&Hazel::get_tuning_file_base_token,  "Hazel:get_tuning_file_base_token failed"},
        {&Hazel::write_tuning_file_header,    "Hazel:write_tuning_file_header failed"},
        {&Hazel::write_tuning_file_blocks,    "Hazel:write_tuning_file_blocks failed"},
        {&Hazel::verify_tuning_file_checksum, "Hazel:verify_tuning_file_checksum failed"},
        {&Hazel::add_directory_entry,         "Hazel:add_directory_entry failed"},
    };
    // clang-format on
    for (const auto& [step, failure] : kSteps)
        if (!(this->*step)()) return fail(failure);
    return true;
}

bool Hazel::init_tuning_interface() {
    return send_command({TIPacketID_Initialize}) ||
           fail("Hazel:init_tuning_interface: TIPacketID_Initialize failed");
}

bool Hazel::clear_tuning_file_directory() {
    if (!m_clearsDirectory) return true;
    const auto clear = [this] { return send_command({TIPacketID_ClearTuningFileDirectory}); };
    if (!clear() && !clear()) {
        LOG_ERROR("Hazel:clear_tuning_file_directory failed");
        return true; // the file is then added to those that are there
    }
    if (!send_command({TIPacketID_GetTuningFileEntryCount}, kValue + 1))
        return fail("Hazel:clear_tuning_file_directory: get entry count failed");
    const uint16_t count = m_answer[kValue];
    if (count == kNoDirectory) LOG_DEBUG("Hazel:clear_tuning_file_directory: directory is not initialized");
    return count == 0 || count == kNoDirectory ||
           fail("Hazel:clear_tuning_file_directory: directory is not empty");
}

bool Hazel::get_tuning_file_base_token() {
    const std::string step = "Hazel:get_tuning_file_base_token: ";
    const auto askForToken = [this] { return send_command({TIPacketID_GetTuningFileBaseToken}, kValue + 1); };
    if (!askForToken()) {
        LOG_ERROR(step + "TIPacketID_GetTuningFileBaseToken failed, try again...");
        Platform::sleepFor(3s);
        if (!askForToken()) return fail(step + "TIPacketID_GetTuningFileBaseToken failed");
    }
    m_baseToken = m_answer[kValue];

    if (!send_command({TIPacketID_GetTuningFileEntryCount}, kValue + 1))
        return fail(step + "TIPacketID_GetTuningFileEntryCount failed");
    const uint16_t count = m_answer[kValue];
    if (count == kNoDirectory) {
        LOG_DEBUG(step + "directory is not initialized");
        return true;
    }
    for (uint16_t index = 0; index < count; ++index) {
        if (!send_command({TIPacketID_GetTuningFileEntries, index, 1}, kEntryToken + 1))
            return fail(step + "TIPacketID_GetTuningFileEntries failed");
        const auto behindEntry = static_cast<uint16_t>(m_answer[kEntryToken] + 1 + m_answer[kEntryBlocks]);
        m_baseToken = std::max(m_baseToken, behindEntry);
    }
    return true;
}

bool Hazel::write_tuning_file_header() {
    return send_command({TIPacketID_WriteTuningFileHeader, m_baseToken}, 1, {m_file.data(), kHeaderSize}) ||
           fail("Hazel:write_tuning_file_header: TIPacketID_WriteTuningFileHeader failed");
}

bool Hazel::write_tuning_file_blocks() {
    uint16_t token = m_baseToken;
    for (size_t position = kHeaderSize; position < m_file.size();) {
        const size_t size = std::min(size_t{2} * m_header[kWordsInBlock], m_file.size() - position);
        if (!send_command({TIPacketID_WriteTuningFileBlock, ++token, static_cast<uint16_t>(size / 2)}, 1,
                          {&m_file[position], size}))
            return fail("Hazel:write_tuning_file_blocks: TIPacketID_WriteTuningFileBlock failed");
        position += size;
        report_progress(position, m_file.size());
        Platform::sleepFor(100ms);
    }
    return true;
}

bool Hazel::verify_tuning_file_checksum() {
    const std::string step = "Hazel:verify_tuning_file_checksum: ";
    if (!send_command({TIPacketID_VerifyTuningFile, m_baseToken}, kValue + 1))
        return fail(step + "TIPacketID_VerifyTuningFile failed");
    return m_answer[kValue] == 0 ||
           fail(step + "Verify checksum failed, err=" + std::to_string(m_answer[kValue]));
}

bool Hazel::add_directory_entry() {
    return send_command({TIPacketID_AddTuningFileEntry, m_header[1], m_header[2], m_header[3], m_blockCount,
                         m_baseToken}) ||
           fail("Hazel:add_directory_entry: TIPacketID_AddTuningFileEntry failed");
}

bool Hazel::send_command(const Words& request, size_t answerWords, std::span<const uint8_t> data) {
    LOG_DEBUG("Hazel:send_command, commandID=%d", request[0]);
    Bytes bytes(2 * request.size());
    for (size_t i = 0; i < request.size(); ++i)
        boost::endian::store_little_u16(&bytes[2 * i], request[i]);
    bytes.insert(bytes.end(), data.begin(), data.end());

    const std::string failed = "Hazel:send_command failed, ";
    uint8_t answer[kLongestAnswer] = {};
    uint32_t length = kLongestAnswer;
    if (m_tuning->setDspTuningCommand(bytes.data(), static_cast<uint32_t>(bytes.size()), answer, length,
                                      kAnswerWaitMs) != DM_RESULT_SUCCESS)
        return fail(failed + "probably device was disconnected or response timeout occurred");
    m_answer = wordsOf(answer, length);

    const auto word = [this](size_t index) { return std::to_string(m_answer[index]); };
    if (m_answer.size() > kErrorCode && m_answer[0] == kErrorAnswer)
        return fail(failed + "commandID=" + word(kValue) + " errorCode=" + word(kErrorCode));
    if (!m_answer.empty() && m_answer[0] != request[0])
        return fail(failed + "response do not match, commandID=" + word(0));
    return m_answer.size() >= answerWords || fail(failed + "invalid response");
}
