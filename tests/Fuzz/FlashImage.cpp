#include "Protocols/CxAudioHidLib/Flash/SfsImage.h"
#include "Protocols/CxAudioHidLib/Flash/UpgradePlan.h"
#include "tests/Fuzz/Fuzz.h"

#include <algorithm>
#include <string>
#include <vector>

// Only the beginning of a block is parsed, so each piece of the input begins one block, and the rest of that
// block is erased. An image that is taken is planned for a flash of its own shape.

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    const auto header = [](const std::string& version) {
        return "53 46 53 45 01 00 10 00 01 00 00 00 02 00 00 00 03 00 04 00 00 00 00 00 00 00 00 00 " +
               version + " 00 00 00 00 00 00 00 00 00 00 00 00 02 00 0D 00";
    };
    const auto region = [](const char* letter) { return "53 46 53 " + std::string(letter) + " 01 00"; };
    const std::string partitioned = header("00 00 03 00");
    return {joined({header("00 00 02 00"), "", region("4C"), region("4A"), region("46"), region("4F")}),
            joined({partitioned, partitioned, region("4C"), region("4C"), region("4A"), region("4D"),
                    region("46"), region("4B"), region("46"), region("4F")})};
}

void Fuzz::run(ByteView input) {
    using namespace CxAudio;
    constexpr size_t kMostBlocks = 32;
    const std::vector<Bytes> pieces = split(input);
    if (pieces.size() > kMostBlocks) return;
    Bytes file(pieces.size() * SFS_BLOCKSIZE, 0xFF);
    for (size_t block = 0; block < pieces.size(); ++block)
        std::ranges::copy(pieces[block], &file[block * SFS_BLOCKSIZE]);

    sfs_info_s image;
    if (HandleImageFile(fileWith("image.sfs", file).c_str(), &image) != Status::Ok) return;
    for (const uint32_t partitions : {1, 2})
        for (const uint32_t active : {0, 1}) {
            sfs_flash_info_s flash{.base = image.base, .active_partition = active};
            flash.base.n_partitions = partitions;
            flash.base.layout = flash.base.isPartitioned() ? partitions : 0;
            sfs_upgrade_info_s plan{};
            GenerateUpgradeInfo(PatchOption::kWrite | PatchOption::kVerify, &image, &flash, &plan);
            require(plan.actionCount <= plan.action.size() && plan.copyCount <= plan.copies.size(),
                    "the counts fit the plan");
        }
}
