#include "Protocols/CxAudioHidLib/Flash/FlashUpdate.h"

#include "Portico/Clock.h"
#include "Protocols/CxAudioHidLib/Flash/UpgradePlan.h"
#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <strings.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>

namespace CxAudio {
namespace {

using LogLevel::kError;
using LogLevel::kFileSystem;
using LogLevel::kNote;
constexpr uint32_t kFileError = kFileSystem | LogLevel::kSystemError;

constexpr std::chrono::milliseconds kSettlingTime{375};

/// The header of a ".hid" file. The firmware checks these words; the library only passes them on.
struct hid_header_info {
    uint32_t vid;
    uint32_t pid;
    uint32_t fw_update_type;
    uint32_t fw_signature;
    uint32_t crc_value;
    uint32_t reserved[3];
};
static_assert(sizeof(hid_header_info) == 32);

hid_header_info readHidHeader(std::FILE* file) {
    hid_header_info header{};
    if (std::fread(&header, 1, sizeof header, file) == sizeof header) {
        char text[100];
        std::snprintf(text, sizeof text, "hid_header: vid = 0x%x, pid = 0x%x, fw_update_type = %d,\n",
                      header.vid, header.pid, static_cast<int>(header.fw_update_type));
        LogMessage(kNote, text);
        LogNumber2(kNote, "fw_signature ,crc_value = ", header.fw_signature, header.crc_value);
    }
    return header;
}

Status FirmwareUpdateStart(CommandChannel& channel, const hid_header_info& header) {
    CX_TRY(channel.send(CommandId::UpdateStart, {header.vid, header.pid, header.fw_update_type,
                                                 header.fw_signature, header.crc_value}));
    LogMessage(LogLevel::kConnection, "CxAudioHidDev3198x::FwUpdateStart()");
    return Status::Ok;
}

Status FirmwareUpdateWrite(CommandChannel& channel, const uint8_t* bytes, size_t count) {
    CAPE_FW_FULL_COMMAND command = makeCommand(CommandId::UpdateWrite);
    const size_t words = std::min(count / sizeof(uint32_t), command.data.size());
    command.num_32b_words = static_cast<int16_t>(words);
    std::memcpy(command.data.data(), bytes, words * sizeof(uint32_t));
    return channel.ask(command).status;
}

Status FirmwareUpdateEnd(CommandChannel& channel) {
    const Status status = channel.send(CommandId::UpdateEnd);
    std::puts(status == Status::Ok ? "Upgrade *.hid file successful " : "Upgrade *.hid file failed ");
    return status;
}

/// One run of an image's plan.
class ImageUpdate {
public:
    ImageUpdate(SpiFlash& flash, uint32_t options, const char* path, const UpdateProgress& progress)
        : m_flash(flash), m_options(options), m_path(path), m_progress(progress) {}

    bool writes() const { return m_options & PatchOption::kWrite; }
    bool verifies() const { return m_options & PatchOption::kVerify; }

    Status run(ICxAudioHidDev& chip) {
        CX_TRY(chip.EepromPrepareForPatch());
        CX_TRY(makePlan(chip.EepromGetSize()));
        LogMessage(kFileSystem, "EepromPatch: ====== opening file =========");
        m_file.reset(std::fopen(m_path, "rbe"));
        if (!m_file) {
            LogMessage(kFileError, "EepromPatch::fopen");
            return Status::FileOpenError;
        }
        CX_TRY(openFlash());
        if (writes()) {
            LogMessage(kFileSystem, "EepromPatch: Unprotecting flash memory");
            CX_TRY(m_flash.SpimemProtect(false));
        }
        for (uint32_t index = 0; index < m_plan.actionCount; ++index)
            CX_TRY(carryOut(m_plan.action[index]));
        return Status::Ok;
    }

    Status finish(void* feedback) {
        if (writes()) {
            LogMessage(kFileSystem, "EepromPatch: Protecting flash memory");
            m_flash.SpimemProtect(true);
        }
        m_flash.SpimemClose();
        if (verifies()) {
            _MEMOP_FEEDBACK outcome;
            outcome.MemoryType = CXHID_MEMTYPE_EEPROM;
            outcome.BytesDone = static_cast<uint32_t>(CxUtilsFileSize(m_path));
            outcome.BytesFailed = m_failedBlocks;
            outcome.Verified = 1;
            copyRecord(feedback, outcome);
        }
        if (m_file && std::fclose(m_file.release()) != 0) {
            LogMessage(kFileError, "PatchEeprom::fclose");
            return Status::FileCloseError;
        }
        return Status::Ok;
    }

private:
    Status makePlan(uint32_t flashSize) {
        sfs_info_s image;
        sfs_flash_info_s flash;
        CX_TRY(HandleImageFile(m_path, &image));
        CX_TRY(m_flash.SpimemInfo(&flash));
        if (flashSize == kUnknown) return Status::EepromSizeUnknown;
        CX_TRY(GenerateUpgradeInfo(m_options, &image, &flash, &m_plan));
        LogNumber(kFileSystem, "EepromPatch: upgrade type", m_plan.type);
        m_temporaryMagic = image.is_reno ? SfsMagic::TemporaryRenoHeader : SfsMagic::Free;
        return checkPlanFits(flashSize / SFS_BLOCKSIZE);
    }

    Status checkPlanFits(uint32_t flashBlocks) const {
        Status status = Status::Ok;
        for (uint32_t index = 0; index < m_plan.copyCount; ++index) {
            for (const SfsRegion place : m_plan.copies[index].destination) {
                const uint32_t last = place.start + place.size - 1;
                if (place.size == 0 || last < flashBlocks) continue;
                LogNumber(kFileSystem | kError, "EepromPatch: out of flash", last);
                status = Status::PatchConflictsWithEepromSize;
            }
        }
        return status;
    }

    Status openFlash() {
        uint32_t size = SFS_BLOCKSIZE;
        uint32_t step = size / 4;
        LogNumber(kFileSystem, "EepromPatch: Configuring tunneling with step", step);
        if (const Status status = m_flash.SpimemOpen(&size, step); status != Status::CommandFailed)
            return status;
        size = step;
        step = size / 4;
        LogNumber2(kFileSystem, "EepromPatch: Configuring tunneling with buffer size snd step", size, step);
        return m_flash.SpimemOpen(&size, step);
    }

    Status carryOut(uint32_t action) {
        const uint32_t partition = (action & ~SFS_ACT_OPERATION_MASK) == SFS_TARGET_B ? 1 : 0;
        switch (action & SFS_ACT_OPERATION_MASK) {
        case SFS_ACT_NONE:
            return Status::Ok;
        case SFS_ACT_VERIFY:
            return forEachBlock(partition, &ImageUpdate::verifyBlock);
        case SFS_ACT_WRITE:
            return forEachBlock(partition, &ImageUpdate::writeBlock);
        case SFS_ACT_VALIDATE:
            return validateHeader(partition);
        case SFS_ACT_INVALIDATE:
            return invalidateHeader(partition);
        default:
            return Status::InvalidUpgradeType;
        }
    }

    Status forEachBlock(uint32_t partition, Status (ImageUpdate::*handle)(uint32_t)) {
        for (uint32_t index = 0; index < m_plan.copyCount; ++index) {
            const SfsCopy& copy = m_plan.copies[index];
            const SfsRegion place = copy.destination[partition];
            for (uint32_t offset = 0; offset < place.size; ++offset) {
                CX_TRY(loadForCopy(copy.source.start + offset));
                const Status status = (this->*handle)(place.start + offset);
                if (status == Status::Ok) m_bytesDone += SFS_BLOCKSIZE;
                if (!m_progress(m_bytesDone)) return Status::Aborted;
                CX_TRY(status);
            }
        }
        return Status::Ok;
    }

    Status load(uint32_t block) {
        return ReadImageFileBlock(m_file.get(), block, m_block.data(), SFS_BLOCKSIZE);
    }
    void markAsTemporary() { std::memcpy(m_block.data(), &m_temporaryMagic, sizeof m_temporaryMagic); }

    /// A header must not become valid before its partition has been written and verified.
    Status loadForCopy(uint32_t block) {
        CX_TRY(load(block));
        if (writes() && block < kSfsHeaderBlocks && beginningOf<SfsMagic>(m_block) == SfsMagic::Header) {
            LogNumber(kFileSystem, "EepromPatch: marking header as temp", block);
            markAsTemporary();
        }
        return Status::Ok;
    }

    Status writeBlock(uint32_t block) {
        LogNumber(kFileSystem, "EepromPatch: writing block", block);
        return m_flash.SpimemWriteBlock(block, m_block.data(), SFS_BLOCKSIZE, nullptr);
    }

    Status verifyBlock(uint32_t block) {
        LogNumber(kFileSystem, "EepromPatch: reading block", block);
        SfsBlock stored{};
        CX_TRY(m_flash.SpimemReadBlock(block, stored.data(), SFS_BLOCKSIZE, nullptr));
        LogNumber(kFileSystem, "EepromPatch: verifying block", block);
        const int difference = std::memcmp(m_block.data(), stored.data(), SFS_BLOCKSIZE);
        if (difference == 0) return Status::Ok;
        LogNumberInt(kFileSystem | kError, "EepromPatch: verification failed", difference);
        ++m_failedBlocks;
        return writes() ? Status::PatchVerificationFailed : Status::Ok;
    }

    Status expectMagic(uint32_t block, SfsMagic expected, const char* complaint, Status failure) {
        SfsMagic found{};
        if (m_flash.readRecord(block, found) == Status::Ok && found == expected) return Status::Ok;
        LogNumber(kFileSystem, complaint, static_cast<uint32_t>(found));
        return failure;
    }

    Status validateHeader(uint32_t header) {
        LogNumber(kFileSystem, "EepromPatch: validating header", header);
        CX_TRY(load(header));
        CX_TRY(writeBlock(header));
        if (verifyBlock(header) == Status::Ok) return Status::Ok;
        LogNumber(kFileSystem | kError, "EepromPatch: write SFS_ACT_VALIDATE failed", header);
        // The chip must not start from a damaged header while it has another one.
        SfsMagic other{};
        if (m_flash.readRecord(1 - header, other) == Status::Ok && other == SfsMagic::Header) {
            markAsTemporary();
            writeBlock(header);
        }
        return Status::SpiValidateFailure;
    }

    Status invalidateHeader(uint32_t header) {
        CX_TRY(expectMagic(1 - header, SfsMagic::Header, "EepromPatch: Read ACT_INVALIDATE failed",
                           Status::SpiInvalidateFailure));
        LogNumber(kFileSystem, "EepromPatch: invalidating header", header);
        LogNumber(kFileSystem, "EepromPatch: invalidating magic", static_cast<uint32_t>(m_temporaryMagic));
        CX_TRY(load(header));
        markAsTemporary();
        CX_TRY(writeBlock(header));
        return expectMagic(header, m_temporaryMagic, "EepromPatch: write magic failed",
                           Status::SpiWriteFailure);
    }

    SpiFlash& m_flash;
    const uint32_t m_options;
    const char* const m_path;
    const UpdateProgress& m_progress;
    sfs_upgrade_info_s m_plan = {};
    SfsMagic m_temporaryMagic = SfsMagic::Free;
    OpenFile m_file;
    SfsBlock m_block = {}; ///< the image's block that was loaded last
    uint32_t m_bytesDone = 0;
    uint32_t m_failedBlocks = 0;
};

} // namespace

bool isHidFile(const char* path) {
    const char* const slash = std::strrchr(path, '/');
    const char* const name = slash ? slash + 1 : path;
    return std::strstr(name, ".hid") && strcasecmp(std::strrchr(name, '.'), ".sfs") != 0;
}

Status updateFromHidFile(CommandChannel& channel, const char* path, const UpdateProgress& progress) {
    const OpenFile file(std::fopen(path, "rbe"));
    if (!file) return Status::FileOpenError;
    const uint64_t fileSize = CxUtilsFileSize(path);
    Status status = FirmwareUpdateStart(channel, readHidHeader(file.get()));
    if (status == Status::Ok)
        LogMessage(kNote, "Device is ready for firmware upgrade \n");
    else
        LogMessage(kError, "Device is not ready for firmware upgrade \n");

    for (uint32_t sent = 0; status == Status::Ok;) {
        uint8_t bytes[sizeof CAPE_FW_FULL_COMMAND::data];
        const size_t count = std::fread(bytes, 1, sizeof bytes, file.get());
        if (count == 0) {
            LogMessage(kError, " read file error \n");
            return Status::FileReadError;
        }
        status = FirmwareUpdateWrite(channel, bytes, count);
        sent += count;
        if (!progress(sent)) status = Status::Aborted;
        if (sent + sizeof(hid_header_info) == fileSize) {
            LogMessage(kNote, "The whole image has been written \n");
            return status == Status::Ok ? FirmwareUpdateEnd(channel) : status;
        }
    }
    return status;
}

Status updateFromImage(ICxAudioHidDev& chip, SpiFlash& flash, uint32_t options, const char* path,
                       void* feedback, const UpdateProgress& progress) {
    Platform::sleepFor(kSettlingTime);
    ImageUpdate update(flash, options, path, progress);
    const Status status = update.writes() || update.verifies() ? update.run(chip) : Status::Ok;
    CX_TRY(update.finish(feedback));
    return status;
}

} // namespace CxAudio
