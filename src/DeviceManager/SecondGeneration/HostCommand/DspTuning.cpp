#include "DeviceManager/SecondGeneration/HostCommand/DspTuning.h"

#include "Api/Devices/IWQCommands.h"
#include "Base/Trace.h"

#include <algorithm>
#include <vector>

namespace DspTuning {

namespace {

enum PacketId : uint16_t {
    Initialize = 0x0001,
    GetTuningFileEntryCount = 0x000B,
    GetTuningFileEntries = 0x000C,
    ErrorReply = 0x00FF,
};

constexpr uint16_t kChangingRequests[] = {9, 13, 14, 15};
constexpr uint32_t kWaitMs = 400;
constexpr uint16_t kNoDirectory = 0xFFFF;
constexpr int kMostFailuresInARow = 3;

// Where the replies have their fields, in bytes.
constexpr size_t kIdAt = 0;
constexpr size_t kCountAt = 2;
constexpr size_t kVersionAt = 8;
constexpr size_t kFailedIdAt = 2;
constexpr size_t kErrorCodeAt = 4;

uint16_t wordAt(const uint8_t* bytes, size_t offset) {
    return static_cast<uint16_t>(bytes[offset] | bytes[offset + 1] << 8);
}

/// Sends the words, of which the first is the id, and hands back the word that the reply has at `fieldAt`.
DMResult sendDspTuningPayload(IWQCommands& device, const std::vector<uint16_t>& words, size_t fieldAt,
                              uint16_t& field) {
    LOG_DEBUG("BaseHostCommand2::sendDspTuningPayload, commandID=%d", words[0]);
    std::vector<uint8_t> request;
    for (const uint16_t word : words)
        request.insert(request.end(), {static_cast<uint8_t>(word), static_cast<uint8_t>(word >> 8)});

    uint8_t reply[128] = {};
    uint32_t length = sizeof reply;
    if (const DMResult result = device.setDspTuningCommand(
            request.data(), static_cast<uint32_t>(request.size()), reply, length, kWaitMs)) {
        LOG_ERROR("BaseHostCommand2::sendDspTuningPayload failed, probably device was disconnected or "
                  "response timeout occurred");
        return result;
    }

    const uint16_t id = wordAt(reply, kIdAt);
    const size_t lastFieldAt = id == words[0] ? fieldAt : id == ErrorReply ? kErrorCodeAt : kIdAt;
    if (length < lastFieldAt + sizeof field) {
        LOG_ERROR("BaseHostCommand2::sendDspTuningPayload failed, invalid response");
    } else if (id == words[0]) {
        field = wordAt(reply, fieldAt);
        return DM_RESULT_SUCCESS;
    } else if (id == ErrorReply) {
        LOG_ERROR("BaseHostCommand2::sendDspTuningPayload failed, commandID=%d errorCode=%d",
                  wordAt(reply, kFailedIdAt), wordAt(reply, kErrorCodeAt));
    } else {
        LOG_ERROR("BaseHostCommand2::sendDspTuningPayload failed, response do not match, commandID=%d", id);
    }
    return DM_RESULT_FAIL;
}

DMResult countFiles(IWQCommands& device, uint16_t& count) {
    uint16_t id = 0;
    if (const DMResult result = sendDspTuningPayload(device, {Initialize}, kIdAt, id)) {
        LOG_ERROR("Hazel:init_tuning_interface: TIPacketID_Initialize failed");
        return result;
    }
    if (const DMResult result = sendDspTuningPayload(device, {GetTuningFileEntryCount}, kCountAt, count)) {
        LOG_ERROR("BaseHostCommand2:getTuningFileVersion: TIPacketID_GetTuningFileEntryCount failed");
        return result;
    }
    if (count != 0 && count != kNoDirectory) return DM_RESULT_SUCCESS;
    LOG_DEBUG("BaseHostCommand2:getTuningFileVersion: directory is not initialized");
    return DM_RESULT_FAIL;
}

} // namespace

DMResult getTuningFileVersion(IWQCommands& device, FileVersion& version) {
    version = {};
    uint16_t count = 0;
    if (const DMResult result = countFiles(device, count)) return result;

    int failures = 0;
    for (uint16_t index = 0; index < count && failures < kMostFailuresInARow; ++index) {
        uint16_t number = 0;
        if (sendDspTuningPayload(device, {GetTuningFileEntries, index, 1}, kVersionAt, number)) {
            LOG_ERROR("BaseHostCommand2:getTuningFileVersion: TIPacketID_GetTuningFileEntries failed");
            version.isComplete = false;
            ++failures;
            continue;
        }
        failures = 0;
        version.text += (version.text.empty() ? L"" : L".") + std::to_wstring(number);
    }
    return version.text.empty() ? DM_RESULT_FAIL : DM_RESULT_SUCCESS;
}

bool changesFiles(const uint8_t* request, uint32_t length) {
    return request && length >= 2 && std::ranges::count(kChangingRequests, wordAt(request, kIdAt)) > 0;
}

} // namespace DspTuning
