#pragma once

#include "Protocols/CxAudioHidLib/Flash/Sfs.h"
#include "Protocols/CxAudioHidLib/ICxAudioHidDev.h"

#include <array>

/// The facets that only a chip with a command channel and an SPI flash has.
namespace CxAudio {

/// A command to the chip's firmware, or its reply.
struct CAPE_FW_FULL_COMMAND {
    static constexpr uint32_t kWords = 13;

    int16_t num_32b_words; ///< in a reply, the firmware's error code when it is negative
    uint16_t command_id : 15;
    uint16_t reply : 1;
    uint32_t app_module_id;
    std::array<uint32_t, kWords> data;
};
static_assert(sizeof(CAPE_FW_FULL_COMMAND) == 60);

using ModuleReturnCodeTag = int32_t;

/// Raw access to the command channel. Each report carries 60 bytes.
class ICxAudioHidDevIO : public ICxAudioBase {
public:
    static constexpr const char* kName = "ICxAudioHidDevIO";

    virtual Status Write(const void* bytes, uint32_t length) = 0;
    /// Reads one report; the buffer must hold 60 bytes.
    virtual Status Read(void* buffer, uint32_t length) = 0;

protected:
    ~ICxAudioHidDevIO() = default;
};

class ICxAudioHidDevSendCmd : public ICxAudioBase {
public:
    static constexpr const char* kName = "ICxAudioHidDevSendCmd";

    /// Waits about 0.6 s for the reply, then gives DeviceReadError. A reply with an error gives CommandFailed
    /// and its code. Both outputs are optional.
    virtual Status SendCommand(const CAPE_FW_FULL_COMMAND& command, CAPE_FW_FULL_COMMAND* reply,
                               ModuleReturnCodeTag* code) = 0;

protected:
    ~ICxAudioHidDevSendCmd() = default;
};

/// The SPI flash. Its first use opens it with a small buffer. The `feedback` arguments are ignored.
class ICxAudioHidDevSpimem : public ICxAudioBase {
public:
    static constexpr const char* kName = "ICxAudioHidDevSpimem";

    /// Asks the chip for a buffer of `*size` bytes, or of 64 when `size` is null. While the chip finds that
    /// too large, it asks for `step` bytes fewer; a step of 0 means a quarter of the first size. `*size`
    /// becomes the size that was granted, or 0 when the result is CommandFailed.
    virtual Status SpimemOpen(uint32_t* size, uint32_t step) = 0;
    virtual Status SpimemClose() = 0;
    /// `SpimemRead` and `SpimemWrite` transfer `count` or `length` bytes, whichever is smaller, rounded down
    /// to whole words. A write can only clear bits.
    virtual Status SpimemRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                              _MEMOP_FEEDBACK* feedback) = 0;
    virtual Status SpimemWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                               _MEMOP_FEEDBACK* feedback) = 0;
    /// Erases the block first.
    virtual Status SpimemWriteBlock(uint32_t block, const void* buffer, uint32_t length,
                                    _MEMOP_FEEDBACK* feedback) = 0;
    virtual Status SpimemEraseBlock(uint32_t block) = 0;
    virtual Status SpimemProtect(bool on) = 0;
    /// Returns the size in bytes, or kUnknown for a flash whose id is not known or cannot be read.
    virtual uint32_t SpimemSize() = 0;
    /// Returns what the active header says. Each object reads it only once, so connect anew after an update.
    virtual Status SpimemInfo(sfs_flash_info_s* info) = 0;

protected:
    ~ICxAudioHidDevSpimem() = default;
};

/// The files in the flash. Eight can be open in the process at a time. Files can be opened and space can be
/// allocated for them, but nothing more: a write gives BeyondFile, a read reads nothing, and `SfsFileSeek`,
/// `SfsFileDelete` and `SfsInfo` give NotImplemented.
class ICxAudioHidDevSfs : public ICxAudioBase {
public:
    static constexpr const char* kName = "ICxAudioHidDevSfs";

    static constexpr uint32_t kFileArea = 1;
    static constexpr uint32_t kStorageArea = 2;

    virtual Status SfsFileCreate(uint32_t area, uint32_t id, uint32_t blocks, uint32_t* handle) = 0;
    virtual Status SfsFileOpen(uint32_t area, uint32_t id, uint32_t* handle) = 0;
    virtual Status SfsFileWrite(uint32_t handle, const void* bytes, uint32_t count, uint32_t* written) = 0;
    virtual Status SfsFileRead(uint32_t handle, void* buffer, uint32_t count, uint32_t* read) = 0;
    /// Closing a newly created file frees the earlier file that had the same id.
    virtual Status SfsFileClose(uint32_t handle) = 0;
    virtual Status SfsFileSeek(uint32_t handle, uint32_t position) = 0;
    virtual Status SfsFileDelete(uint32_t area, uint32_t id) = 0;
    virtual Status SfsInfo(uint32_t word) = 0;

protected:
    ~ICxAudioHidDevSfs() = default;
};

/// The base class of a member that implements some facets for a chip's object. It forwards `QueryInterface`
/// and the reference count to that object.
template <typename... Facets>
class FacetsOfChip : public Facets... {
public:
    explicit FacetsOfChip(ICxAudioHidDev& chip) : m_chip(chip) {}

    void* QueryInterface(const char* name) final { return m_chip.QueryInterface(name); }
    uint32_t AddRef() final { return m_chip.AddRef(); }
    uint32_t Release() final { return m_chip.Release(); }

protected:
    ~FacetsOfChip() = default;

    ICxAudioHidDev& m_chip;
};

} // namespace CxAudio
