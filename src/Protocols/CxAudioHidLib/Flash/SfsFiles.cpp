#include "Protocols/CxAudioHidLib/Flash/SfsFiles.h"

#include "Protocols/CxAudioHidLib/Utils.h"

#include <algorithm>
#include <array>

namespace CxAudio {
namespace {

struct FileEntry {
    uint32_t id = 0; ///< 0 while the entry is free
    uint32_t position = 0;
    uint32_t limit = 0;
    SfsRegion place = {};
    SfsRegion oldLoc = {}; ///< an earlier copy, which the close frees
};

/// The open files of all devices. A handle is an index.
std::array<FileEntry, 8> sfs_info;

uint32_t handleOf(uint32_t id) {
    return std::ranges::find(sfs_info, id, &FileEntry::id) - sfs_info.begin();
}

uint32_t enter(const FileEntry& entry) {
    const uint32_t handle = handleOf(0);
    sfs_info[handle] = entry;
    return handle;
}

Status checkHandle(const SpiFlash& flash, uint32_t handle) {
    if (!flash.isAvailable()) return Status::InvalidOperation;
    return handle < sfs_info.size() && sfs_info[handle].id != 0 ? Status::Ok : Status::InvalidFileIndex;
}

Status checkTransfer(const SpiFlash& flash, uint32_t handle, const void* bytes, uint32_t count,
                     const uint32_t* moved) {
    CX_TRY(checkHandle(flash, handle));
    return CxUtilsCheckPreConditions({{!bytes, Status::InvalidBuffer},
                                      {count == 0, Status::InvalidBufferSize},
                                      {!moved, Status::InvalidParameter}});
}

/// Walks over the regions of an area.
class AreaScan {
public:
    explicit AreaScan(SpiFlash& flash) : m_flash(flash) {}

    /// Checks what a create and an open have in common, and goes to the start of the area.
    Status begin(uint32_t area, uint32_t id, bool isSizeWrong, const uint32_t* handle) {
        const bool inFiles = area & ICxAudioHidDevSfs::kFileArea;
        const bool inStorage = area & ICxAudioHidDevSfs::kStorageArea;
        CX_TRY(CxUtilsCheckPreConditions({{!m_flash.isAvailable(), Status::InvalidOperation},
                                          {inFiles == inStorage, Status::InvalidFileLocation},
                                          {id == 0, Status::InvalidFileName},
                                          {isSizeWrong, Status::InvalidFileSize},
                                          {!handle, Status::InvalidFileIndex},
                                          {handleOf(id) < sfs_info.size(), Status::FileAlreadyOpen},
                                          {handleOf(0) == sfs_info.size(), Status::FileTableFull}}));
        sfs_flash_info_s info;
        CX_TRY(m_flash.SpimemInfo(&info));
        block = inStorage ? info.storage.start : info.files.start;
        sfsSize = info.base.sfsSize;
        return info.files.start == kSfsNoBlock ? Status::InvalidFileLocation : Status::Ok;
    }

    /// Visits files and free regions until the visitor returns false or an end or padding record comes. The
    /// scan stays at the record where it stopped.
    template <typename Visitor>
    Status run(Visitor goesOn) {
        for (; block < sfsSize; block += record.asize) {
            CX_TRY(m_flash.readRecord(block, record));
            if (record.magic == SfsMagic::End) break;
            if (record.asize == 0 || !(isFile() || isFree() || record.magic == SfsMagic::Padding))
                return Status::CorruptedFileSystem;
            if (record.magic == SfsMagic::Padding || !goesOn()) break;
        }
        return Status::Ok;
    }

    bool isFile() const { return record.magic == SfsMagic::File; }
    bool isFree() const { return record.magic == SfsMagic::Free || record.magic == SfsMagic::NewFile; }
    SfsRegion region() const { return {static_cast<uint16_t>(block), record.asize}; }

    uint32_t block = 0;
    uint32_t sfsSize = 0;
    SfsRecord record = {};

private:
    SpiFlash& m_flash;
};

/// `displaced` is the end or padding record in whose place the file goes, if any. It moves behind the file.
Status writeNewFile(SpiFlash& flash, const FileEntry& file, const SfsRecord* displaced) {
    CX_TRY(flash.SpimemProtect(false));
    if (displaced) {
        const uint32_t behind = file.place.start + file.place.size;
        const SfsRecord moved{displaced->magic, static_cast<uint16_t>(displaced->asize - file.place.size), 0,
                              0};
        CX_TRY(flash.SpimemEraseBlock(behind));
        CX_TRY(flash.writeRecord(
            behind, moved, moved.magic == SfsMagic::End ? sizeof moved.magic : offsetof(SfsRecord, fileId)));
    }
    CX_TRY(flash.SpimemEraseBlock(file.place.start));
    return flash.writeRecord(file.place.start, {SfsMagic::NewFile, file.place.size, 0, file.id},
                             sizeof(SfsRecord));
}

} // namespace

Status SfsFiles::SfsFileCreate(uint32_t area, uint32_t id, uint32_t blocks, uint32_t* handle) {
    AreaScan scan(m_flash);
    CX_TRY(scan.begin(area, id, blocks == 0, handle));
    if (scan.block == kSfsNoBlock) return Status::InvalidFileLocation;

    // The first free region that is large enough is taken, unless one fits exactly.
    FileEntry file{.id = id};
    CX_TRY(scan.run([&] {
        const uint32_t size = scan.record.asize;
        if (scan.isFile() && scan.record.fileId == id) file.oldLoc = scan.region();
        if (scan.isFree() &&
            (file.place.size == 0 ? size >= blocks : size == blocks && file.place.size > size))
            file.place = scan.region();
        return true;
    }));

    const bool appends = file.place.size == 0;
    if (appends) {
        if (uint64_t{scan.block} + blocks >= scan.sfsSize ||
            (scan.record.magic == SfsMagic::Padding && blocks >= scan.record.asize))
            return Status::FileSystemFull;
        file.place = {static_cast<uint16_t>(scan.block), static_cast<uint16_t>(blocks)};
    }
    const Status status = writeNewFile(m_flash, file, appends ? &scan.record : nullptr);
    if (status == Status::Ok) *handle = enter(file);
    m_flash.SpimemProtect(true);
    return status;
}

Status SfsFiles::SfsFileOpen(uint32_t area, uint32_t id, uint32_t* handle) {
    AreaScan scan(m_flash);
    CX_TRY(scan.begin(area, id, false, handle));
    const auto isFound = [&] { return scan.isFile() && scan.record.fileId == id; };
    CX_TRY(scan.run([&] { return !isFound(); }));
    if (!isFound()) return Status::FileNotFound;
    *handle = enter({.id = id, .place = scan.region()});
    return Status::Ok;
}

Status SfsFiles::SfsFileWrite(uint32_t handle, const void* bytes, uint32_t count, uint32_t* written) {
    if (written) *written = 0;
    CX_TRY(checkTransfer(m_flash, handle, bytes, count, written));
    const FileEntry& file = sfs_info[handle];
    if (file.limit == 0) return Status::BeyondFile;
    return m_flash.SpimemWrite(file.place.start * SFS_BLOCKSIZE + file.position, file.limit, bytes, count,
                               nullptr);
}

Status SfsFiles::SfsFileRead(uint32_t handle, void* buffer, uint32_t count, uint32_t* read) {
    return checkTransfer(m_flash, handle, buffer, count, read);
}

Status SfsFiles::SfsFileClose(uint32_t handle) {
    CX_TRY(checkHandle(m_flash, handle));
    if (const uint16_t earlier = sfs_info[handle].oldLoc.start; earlier != 0)
        CX_TRY(m_flash.writeRecord(earlier, {SfsMagic::Free, 0, 0, 0}, sizeof(SfsMagic)));
    sfs_info[handle] = {};
    return Status::Ok;
}

} // namespace CxAudio
