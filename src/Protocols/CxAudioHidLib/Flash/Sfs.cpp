#include "Protocols/CxAudioHidLib/Flash/Sfs.h"

#include "Protocols/CxAudioHidLib/Log.h"

namespace CxAudio {
namespace {

constexpr uint32_t kOldestVersion = 0x00010100;
constexpr uint32_t kErasedWord = 0xFFFFFFFF;

template <typename Layout>
bool isFilled(const Layout& layout) {
    return layout.version != kErasedWord && layout.mark != kErasedWord;
}

} // namespace

Status GenerateCombinedSfsInfo(const sfs_header_u* header, sfs_header_combined_s* summary) {
    if (!header || !summary) return Status::InvalidParameter;
    *summary = {};
    if (header->magic != SfsMagic::Header) return Status::InvalidImageFile;

    if (isFilled(header->reno)) {
        LogMessage(LogLevel::kFileSystem, "  HandleImageFile: Reno SFS");
        summary->is_reno = 1;
        summary->version = header->reno.version;
        summary->blocks = header->reno.words;
    } else if (const auto& hudson = header->hudson; isFilled(hudson)) {
        LogMessage(LogLevel::kFileSystem, "  HandleImageFile: Hudson SFS");
        summary->is_hudson = 1;
        summary->version = hudson.version;
        summary->blocks = {hudson.word0, header->hudsonWord1, hudson.uartBootBlock, hudson.i2cBootBlock};
    }
    return summary->version < kOldestVersion ? Status::InvalidImageFile : Status::Ok;
}

} // namespace CxAudio
