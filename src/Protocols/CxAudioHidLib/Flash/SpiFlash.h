#pragma once

#include "Protocols/CxAudioHidLib/Flash/CommandChannel.h"

#include <optional>

namespace CxAudio {

/// The flash behind the command channel. When the firmware has no access to it, `SpimemOpen` gives
/// CommandFailed and the other operations give InvalidOperation.
class SpiFlash final : public FacetsOfChip<ICxAudioHidDevSpimem> {
public:
    SpiFlash(ICxAudioHidDev& chip, CommandChannel& channel) : FacetsOfChip(chip), m_channel(channel) {}

    /// Finds out whether the flash can be reached, and returns its size in bytes or kUnknown.
    uint32_t probe();
    bool isAvailable() const { return m_isAvailable; }
    bool isOpen() const { return m_bufferSize != 0; }

    Status SpimemOpen(uint32_t* size, uint32_t step) override;
    Status SpimemClose() override;
    Status SpimemRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                      _MEMOP_FEEDBACK*) override;
    Status SpimemWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                       _MEMOP_FEEDBACK*) override;
    Status SpimemReadBlock(uint32_t block, void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback);
    Status SpimemWriteBlock(uint32_t block, const void* buffer, uint32_t length,
                            _MEMOP_FEEDBACK* feedback) override;
    Status SpimemEraseBlock(uint32_t block) override;
    Status SpimemProtect(bool on) override;
    uint32_t SpimemSize() override;
    Status SpimemInfo(sfs_flash_info_s* info) override;

    /// `readRecord` and `writeRecord` transfer the first `size` bytes of a block.
    template <typename Record>
    Status readRecord(uint32_t block, Record& record, uint32_t size = sizeof(Record)) {
        return SpimemRead(block * SFS_BLOCKSIZE, size, &record, sizeof record, nullptr);
    }
    Status writeRecord(uint32_t block, const SfsRecord& record, uint32_t size) {
        return SpimemWrite(block * SFS_BLOCKSIZE, size, &record, sizeof record, nullptr);
    }

private:
    Status ensureOpen();
    template <typename Byte>
    Status transfer(Status (SpiFlash::*moveChunk)(uint32_t, Byte*, uint32_t), uint32_t address, Byte* buffer,
                    uint32_t count);
    Status readChunk(uint32_t address, uint8_t* bytes, uint32_t count);
    Status writeChunk(uint32_t address, const uint8_t* bytes, uint32_t count);
    uint32_t sizeInHeader();
    Status readInfo();

    CommandChannel& m_channel;
    bool m_isAvailable = false;
    uint32_t m_bufferSize = 0; ///< of the chip's buffer; 0 while closed
    std::optional<sfs_flash_info_s> m_info;
};

} // namespace CxAudio
