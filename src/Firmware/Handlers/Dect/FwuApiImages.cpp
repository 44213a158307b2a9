#include "Firmware/Handlers/Dect/FwuApi.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

namespace Dect {

namespace {

constexpr unsigned kRequestTime = 30000; // milliseconds
constexpr auto kLongestPause = std::chrono::seconds(60);
constexpr uint32_t kLongestBlock = 4096;
constexpr uint32_t kLongestChecked = 16384;
constexpr size_t kLongestAuxiliaryName = 13;

// The number of bytes in each answer before its list or data.
constexpr size_t kUpdateAnswerHead = 16;
constexpr size_t kBlockAnswerHead = 15;
constexpr size_t kChecksumsHead = 12;

enum MakerMessage { Versions = 0x71, FlashProgress = 0x73, ValidateProgress = 0x74 };
enum class StreamState { Idle, Resume, Erasing, Writing, Checking, Booting, Done, Failed };

/// Reads the device's flash range from a notification or an update indication. `at` is the offset of the
/// device id.
FwuAreaInfoType targetAt(Fields mail, size_t at) {
    return {mail.u32(at), mail.u32(at + 14), mail.u32(at + 18), mail.array<LinkDate>(at + 9)};
}

bool isSameRange(const FwuAreaInfoType& one, const FwuAreaInfoType& other) {
    return one.deviceId == other.deviceId && one.start == other.start && one.size == other.size;
}

/// Begins the answer to a request for data or checksums.
Mail answerTo(Fields request, Primitive id, uint32_t address) {
    return Mail(id).u8(request.u8(2)).u32(request.u32(3)).u32(address);
}

void logComparison(const char* path, const FwuHeader& header, uint8_t deviceNr,
                   const FwuAreaInfoType& target) {
    const auto& [low, high] = header;
    const LinkDate &file = low.linkDate, &device = target.linkDate;
    logPrintf(kDetailLog, "%s/lo: DeviceId=%X Start=%X Size=%X\n", path, low.deviceId, low.start, low.size);
    logPrintf(kFileLog,
              "    (%d) FILE/lo:   DeviceId=%X Start=%X Size=%X: LD=%02x.%02x.%02x.%02x.%02x : %s \n",
              deviceNr, low.deviceId, low.start, low.size, file[0], file[1], file[2], file[3], file[4], path);
    logPrintf(kFileLog, "    (%d) DEVICE/lo: deviceId=%X start=%X size=%X: ld=%02x.%02x.%02x.%02x.%02x\n",
              deviceNr, target.deviceId, target.start, target.size, device[0], device[1], device[2],
              device[3], device[4]);
    logPrintf(kDetailLog, "%s/hi: DeviceId=%X Start=%X Size=%X\n", path, high.deviceId, high.start,
              high.size);
}

void logStreamFile(const char* path, const FwsFileInfoType& info) {
    const Fields guid{info.guid};
    const TimestampType& time = info.timestamp;
    logPrintf(kFileLog,
              "%s: {%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X} #%X %s %04u%02u%02u %02u:%02u\n", path,
              guid.u32(0), guid.u16(4), guid.u16(6), guid.u8(8), guid.u8(9), guid.u8(10), guid.u8(11),
              guid.u8(12), guid.u8(13), guid.u8(14), guid.u8(15), info.number, info.name.c_str(), time.year,
              time.month, time.day, time.hour, time.minute);
}

void logVersions(Fields mail) {
    const auto word = [&](size_t index) { return mail.u16(16 + 2 * index); };
    logPrintf(kProtocolLog, "FPMI_VERSIONS[%d] [%04x] base: fpFW=%04x.%04x BT=%04x.%04x AUX=%04x.%04x\n",
              mail.u16(10), mail.u16(12), word(0), word(1), word(2), word(3), word(4), word(5));
    logPrintf(kProtocolLog, "FPMI_VERSIONS         headset: ppFW=%04x.%04x AT=%04x.%04x  VP=%04x.%04x\n",
              word(6), word(7), word(8), word(9), word(10), word(11));
}

} // namespace

void FwuApi::Transfer::enter(DeviceProgressType next) {
    if (std::exchange(kind, next) != next) lastPercent.reset();
}

void FwuApi::Transfer::restart(DeviceProgressType next, uint32_t at) {
    kind = next;
    position = at;
    lastPercent.reset();
}

FwuApi::Transfer* FwuApi::findTransfer(uint32_t id) {
    const auto found = std::ranges::find(m_transfers, id, &Transfer::id);
    if (found == m_transfers.end()) return nullptr;
    m_updates[found->deviceNr].lastSign = Platform::now();
    return &*found;
}

bool FwuApi::isAnyOutdated() const {
    return std::ranges::any_of(m_updates, [](const auto& each) { return !each.second.isComplete; });
}

bool FwuApi::isServing(std::optional<unsigned> except) const {
    const auto oldest = Platform::now() - kLongestPause;
    return std::ranges::any_of(m_updates, [=](const auto& each) {
        return except != each.first && !each.second.isComplete && each.second.lastSign > oldest;
    });
}

/// Now it may be another device's turn.
void FwuApi::completeUpdate(uint8_t deviceNr) {
    for (auto& [number, update] : m_updates) {
        update.isComplete |= number == deviceNr;
        update.lastSign = Platform::now();
    }
}

FwuApi::Transfer* FwuApi::findImage(uint32_t id) {
    Transfer* const transfer = findTransfer(id);
    return transfer && !transfer->isStream ? transfer : nullptr;
}

// --- Choosing a firmware image -----------------------------------------------------------------------------

/// Opens the first valid file that has an area for the target, and selects that area.
bool FwuApi::findFile(Transfer& transfer, const FwuAreaInfoType& target) {
    const DeviceDataType& device = m_devices[transfer.deviceNr];
    const std::string name = device.mode & AFM_AUXPACK ? device.auxiliaryName : "";
    for (const std::string& path : m_firmwareFiles) {
        if (!transfer.image.Open(path)) {
            logPrintf(kErrorLog, "Cannot open \"%s\"\n", path.c_str());
            continue;
        }
        const std::optional<FwuHeader> header = transfer.image.GetFwuHeader();
        const bool isHigh = header && isSameRange(header->high, target);
        if (!header || !transfer.image.ScanFwuBlocks(*header, isHigh)) {
            logPrintf(kErrorLog, "ERROR Invalid Header \"%s\"\n", path.c_str());
            continue;
        }
        logComparison(path.c_str(), *header, transfer.deviceNr, target);
        transfer.area = isHigh ? header->high : header->low;
        if (isSameRange(transfer.area, target) && path.find(name) != std::string::npos) return true;
    }
    return false;
}

void FwuApi::onDeviceNotify(Fields mail) {
    const bool isPresent = mail.u8(2) != 0;
    const uint8_t deviceNr = mail.u8(3);
    if (deviceNr >= kDevices || !takesAnnouncement(deviceNr == 0)) return;
    const FwuAreaInfoType target = targetAt(mail, 4);
    DeviceDataType& device = m_devices[deviceNr];
    if (!isPresent || target.deviceId != device.id) device = {};
    if (!isPresent) return;

    const uint8_t told = mail.u8(12);
    const auto mode = ApiFwuModeIdType(told == AFM_UNSPECIFIED || told == AFM_AUX ? told : told & ~AFM_AUX);
    device.id = target.deviceId;
    device.mode = mode;
    // An unknown status makes sure that the one found next is reported.
    device.auxiliaryStatus = device.statusOf(mode) = DCS_UNKNOWN;
    if (mode == AFM_UNSPECIFIED || (mode & (AFM_AUX | AFM_AUXPACK)) == 0)
        device.auxiliaryName.clear();
    else if (mode & AFM_AUXPACK && mail.bytes.size() >= 27)
        device.auxiliaryName = mail.text(29, std::min<size_t>(mail.u8(28), kLongestAuxiliaryName));
    if (m_state != Updating && mode != AFM_FWU) return;

    search(m_firmwareFiles, "*.fwu");
    DeviceStatusType status = m_firmwareFiles.empty() ? DCS_NO_FILES_FOUND : DCS_NO_FILES_MATCHING;
    if (Transfer probe{.deviceNr = deviceNr}; findFile(probe, target))
        status =
            mode != AFM_FWU && probe.area.linkDate == target.linkDate ? DCS_UP_TO_DATE : DCS_UPDATE_PENDING;
    if (status == DCS_UPDATE_PENDING) m_updates[deviceNr] = {};
    if (status == DCS_UP_TO_DATE) completeUpdate(deviceNr);
    reportStatus(deviceNr, mode, status);
    const bool isGranted = status == DCS_UPDATE_PENDING && !m_isCheckingResult;
    DeliverMail(Mail(API_FWU_UPDATE_REQ).u8(deviceNr).u8(isGranted ? AFM_MAIN : AFM_UNSPECIFIED));
}

void FwuApi::onUpdate(Fields mail) {
    const uint8_t deviceNr = mail.u8(2);
    if (deviceNr >= kDevices) return;
    if (m_state == Restarting) enterState(Updating, kRequestTime);
    const FwuAreaInfoType target = targetAt(mail, 3);
    Transfer transfer{.id = m_nextTransferId++, .deviceNr = deviceNr};
    Mail answer = Mail(API_FWU_UPDATE_RES).u8(deviceNr);
    if (!findFile(transfer, target) || kUpdateAnswerHead + 8 * transfer.image.blocks().size() > longestMail())
        return DeliverMail(answer.data(target.linkDate).u32(0).u32(0));

    answer.data(transfer.area.linkDate).u32(transfer.id).u32(transfer.image.blocks().size());
    for (const FwuFileBlockType& block : transfer.image.blocks()) {
        answer.u32(block.address).u32(block.length);
        transfer.total += block.length;
    }
    m_transfers.push_back(std::move(transfer));
    m_updates[deviceNr] = {};
    DeliverMail(answer);
}

// --- Serving it --------------------------------------------------------------------------------------------

void FwuApi::onGetBlock(Fields mail) {
    Transfer* const transfer = findImage(mail.u32(3));
    if (!transfer || mail.u32(11) > kLongestBlock) return;
    const auto room = static_cast<uint32_t>(longestMail() - kBlockAnswerHead);
    const auto block = transfer->image.GetFwuBlock(mail.u32(7), std::min(mail.u32(11), room));
    if (!block) return;
    DeliverMail(
        answerTo(mail, API_FWU_GET_BLOCK_RES, block->address).u32(block->data.size()).data(block->data));
    if (transfer->kind != DPS_WRITING) transfer->restart(DPS_WRITING, block->position);
    transfer->position += static_cast<uint32_t>(block->data.size());
    reportProgress(*transfer);
    startTimer(kRequestTime);
}

void FwuApi::onGetCrc(Fields mail) {
    Transfer* const transfer = findImage(mail.u32(3));
    if (!transfer || mail.u32(11) > kLongestChecked) return;
    const auto block = transfer->image.GetFwuBlock(mail.u32(7), mail.u32(11));
    if (!block) return;
    DeliverMail(answerTo(mail, API_FWU_GET_CRC_RES, block->address)
                    .u32(block->data.size())
                    .number(Crc16(block->data), 2));
    reportChecked(*transfer, mail.u32(7), block->position, block->data.size());
    if (m_state == Updating)
        enterState(transfer->position >= transfer->total ? Verified : Updating, kRequestTime);
}

void FwuApi::onMultiCrc(Fields mail, Primitive answerId) {
    Transfer* const transfer = findImage(mail.u32(3));
    std::vector<uint16_t> sizes;
    for (size_t at = kChecksumsHead; sizes.size() < mail.u8(11) && at + 2 <= mail.bytes.size(); at += 2)
        sizes.push_back(mail.u16(at));
    if (!transfer || std::ranges::any_of(sizes, [](uint16_t size) { return size > kLongestChecked; })) return;
    const size_t width = answerId == API_FWU_CRC32_RES ? 4 : 2;
    sizes.resize(std::min(sizes.size(), (longestMail() - kChecksumsHead) / (2 + width)));

    std::vector<FwuContext::Block> blocks;
    uint32_t next = mail.u32(7);
    for (const uint16_t size : sizes) {
        auto block = transfer->image.GetFwuBlock(next, size);
        if (!block) return;
        if (!blocks.empty() && block->address != next) break;
        next = block->address + static_cast<uint32_t>(block->data.size());
        blocks.push_back(std::move(*block));
    }
    Mail answer = answerTo(mail, answerId, blocks.empty() ? next : blocks.front().address).u8(blocks.size());
    for (const FwuContext::Block& block : blocks)
        answer.number(block.data.size(), 2)
            .number(width == 4 ? Crc32x(block.data) : Crc16(block.data), width);
    DeliverMail(answer);
    if (blocks.empty()) return;
    reportChecked(*transfer, mail.u32(7), blocks.front().position, next - blocks.front().address);
    if (m_state == Updating || m_state == Verified)
        enterState(transfer->position >= transfer->total ? Verified : Updating, kRequestTime);
}

/// Checksums before the writing are a check of what the device has; those after it are the verification.
void FwuApi::reportChecked(Transfer& transfer, uint32_t requested, uint32_t position, size_t length) {
    const bool goesOn = requested != 0 && (transfer.kind == DPS_CHECKING || transfer.kind == DPS_VERIFYING);
    if (!goesOn) transfer.restart(transfer.kind == DPS_WRITING ? DPS_VERIFYING : DPS_CHECKING, position);
    transfer.position += static_cast<uint32_t>(length);
    reportProgress(transfer);
}

void FwuApi::onProgress(Fields mail) {
    Transfer* const transfer = findImage(mail.u32(4));
    if (!transfer) return;
    startTimer(kRequestTime);
    if (transfer->kind != DPS_CHECKING && transfer->kind != DPS_ERASING) return;
    transfer->enter(DPS_ERASING);
    reportProgress(*transfer, mail.u32(8) - std::min(mail.u32(8), transfer->area.start));
}

void FwuApi::onMakerMessage(Fields mail) {
    if (mail.u16(0) == API_FWU_CVX_IND) {
        if (!onMakerProgress(mail.u32(3), mail.u32(7) >> 31, mail.u32(7) & 0x7FFFFFFF, mail.u32(11)))
            logPrintf(kErrorLog, "ApiFwuAxdIndOld() pc ZERO\n");
        return;
    }
    const uint16_t id = mail.u16(8);
    if (id == Versions) return logVersions(mail);
    if (id != FlashProgress && id != ValidateProgress)
        return logPrintf(kErrorLog, "ApiFwuCvxMsg() unsuppported msgid %x\n", id);
    if (!onMakerProgress(mail.u32(4), id == ValidateProgress, mail.u32(12), mail.u32(16)))
        logPrintf(kErrorLog, "ERROR ApiFwuCvxMsg() pc ZERO: DeviceNr=%X Ctx=%X Id=%X Len=%X\n", mail.u8(2),
                  mail.u32(4), id, mail.u16(10));
}

bool FwuApi::onMakerProgress(uint32_t id, bool isValidating, uint32_t position, uint32_t total) {
    Transfer* const transfer = findTransfer(id);
    if (!transfer) return false;
    transfer->enter(isValidating ? DPS_CVX_VALIDATE : DPS_CVX_FLASH);
    transfer->position = position;
    transfer->total = total;
    reportProgress(*transfer);
    startTimer(kRequestTime);
    return true;
}

void FwuApi::onComplete(Fields mail) {
    const uint32_t id = mail.u32(2);
    const Transfer* const transfer = findTransfer(id);
    if (!transfer) return;
    completeUpdate(transfer->deviceNr);
    const bool isRunning = m_state == Updating || m_state == Verified;
    if (isRunning && transfer->deviceNr == 0) {
        enterState(Restarting, kRequestTime);
    } else if (isRunning) {
        m_state = Updating;
        stopTimer();
    }
    std::erase_if(m_transfers, [&](const Transfer& one) { return one.id == id; });
}

// --- Stream images -----------------------------------------------------------------------------------------

FwuApi::Transfer* FwuApi::activeStream() {
    const auto found =
        std::ranges::find_if(m_transfers, [](const Transfer& one) { return one.isStream && one.total != 0; });
    return found == m_transfers.end() ? nullptr : &*found;
}

DeviceStatusType FwuApi::findStreamFile(Transfer& transfer, Fields mail) {
    for (const std::string& path : m_streamFiles) {
        const auto info = transfer.image.Open(path) ? transfer.image.GetFwsInfo() : std::nullopt;
        if (!info) continue;
        logStreamFile(path.c_str(), *info);
        if (info->guid != mail.array<ApiGuidType>(2) || info->number != mail.u32(18)) continue;
        transfer.total = transfer.image.fileSize();
        return info->timestamp == GetTimestamp(mail.array<LinkDate>(22)) ? DCS_UP_TO_DATE
                                                                         : DCS_UPDATE_PENDING;
    }
    return DCS_NO_FILES_MATCHING;
}

void FwuApi::onStreamInfo(Fields mail) {
    const uint32_t number = mail.u32(18);
    if (number >= kDevices - kFirstStream || !takesAnnouncement(number == 0) || m_state != Updating) return;
    search(m_streamFiles, "*.fws");
    const auto deviceNr = static_cast<uint8_t>(kFirstStream + number);
    const auto mode = m_devices[deviceNr].mode =
        ApiFwuModeIdType(number == 0 ? AFM_MAIN : AFM_MAIN | AFM_AUX);
    Transfer stream{.id = m_nextTransferId++, .deviceNr = deviceNr, .isStream = true};
    const DeviceStatusType status = findStreamFile(stream, mail);
    if (status == DCS_UPDATE_PENDING) {
        m_updates[deviceNr] = {};
        m_transfers.push_back(std::move(stream));
    }
    reportStatus(deviceNr, mode, status);
}

void FwuApi::onStreamStatus(Fields mail) {
    Transfer* const stream = m_state == Updating ? activeStream() : nullptr;
    if (!stream) return;
    const auto report = [&](DeviceStatusType status) {
        if (status == DCS_UP_TO_DATE) completeUpdate(stream->deviceNr);
        reportStatusOfBase(stream->deviceNr, status);
    };
    switch (const auto state = StreamState{mail.u8(2)}) {
    case StreamState::Idle:
        // A base that idles before it has checked the stream waits for it, and is not up to date.
        if (stream->isChecked) report(DCS_UP_TO_DATE);
        return sendChunk(*stream);
    case StreamState::Resume:
        report(DCS_UPDATE_IN_PROGRESS);
        return sendChunk(*stream);
    case StreamState::Erasing:
    case StreamState::Writing:
    case StreamState::Checking:
        report(DCS_UPDATE_IN_PROGRESS);
        stream->enter(state == StreamState::Writing ? DPS_WRITING : DPS_CHECKING);
        stream->isChecked = state == StreamState::Checking && stream->position >= stream->total;
        return reportProgress(*stream);
    case StreamState::Booting:
        return report(DCS_UPDATE_IN_PROGRESS);
    case StreamState::Done:
        stream->image = {};
        stream->total = 0;
        report(DCS_UP_TO_DATE);
        DeliverMail(Mail(API_FWS_TERMINATE_REQ).u8(1));
        return enterState(Restarting, kRequestTime);
    case StreamState::Failed:
        return report(DCS_NO_RESPONSE);
    }
}

void FwuApi::onChunkTaken() {
    const auto stream = std::ranges::find_if(
        m_transfers, [](const Transfer& one) { return one.isStream && one.position != 0; });
    if (m_state == Updating && stream != m_transfers.end()) sendChunk(*stream);
}

void FwuApi::sendChunk(Transfer& stream) {
    if (stream.position >= stream.total) return;
    const uint32_t position = stream.position;
    const auto chunk =
        stream.image.ReadFile(position, std::min<size_t>(stream.total - position, m_chunkLimit));
    if (!chunk) return;
    stream.position += static_cast<uint32_t>(chunk->size());
    DeliverMail(Mail(API_FWS_WRITE_EXT_DATA_REQ).u32(position).u8(chunk->size()).data(*chunk));
}

} // namespace Dect
