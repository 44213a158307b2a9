#include "Protocols/CxAudioHidLib/Flash/UpgradePlan.h"

namespace CxAudio {
namespace {

// clang-format off
/// The upgrade type, by the number of partitions of the image (row) and of the flash (column). Index 0 stands
/// for a version without partitions.
constexpr uint32_t upgradeTable[3][3] = {
    {1, 2, 3},
    {4, 5, 6},
    {7, 8, 9},
};
// clang-format on
constexpr uint32_t kAlternatingType = 9;
constexpr uint32_t kRepartitioningType = 10;

constexpr SfsRegion kHeaderA{0, 1};
constexpr SfsRegion kHeaderB{1, 1};

uint32_t partitionsOf(const SfsShape& shape) {
    return shape.isPartitioned() ? shape.n_partitions : 0;
}

/// Fills in a plan. Each operation returns whether the image has the regions and headers that it needs.
class Planner {
public:
    Planner(uint32_t options, const sfs_info_s& image, sfs_upgrade_info_s& plan)
        : m_writes(options & PatchOption::kWrite), m_verifies(options & PatchOption::kVerify), m_image(image),
          m_first(image.partition[0]), m_plan(plan) {}

    bool planWithoutPartitions() {
        addRewrite(SFS_TARGET_A, SFS_TARGET_ALL);
        return copyFromStartThrough(m_first.end);
    }

    bool planOnePartition() {
        addRewrite(SFS_TARGET_A, SFS_TARGET_A);
        return copyFromStartThrough(m_first.padding) && copyEnd();
    }

    bool planBothPartitions() {
        addRewrite(SFS_TARGET_B, SFS_TARGET_B);
        addRewrite(SFS_TARGET_A, SFS_TARGET_A);
        return copyPartitionB() && copyPartitionA() && copyEnd();
    }

    /// A write goes to the idle partition and makes it the active one; a check alone reads the active one.
    bool planAlternating(const sfs_flash_info_s& flash) {
        m_plan.flags |= sfs_upgrade_info_s::kAlternates;
        if (!m_writes && !m_verifies) return true;
        const uint32_t active = flash.active_partition;
        if (active > 1) return false;
        // Files that outgrow partition A would overwrite the firmware that runs from B.
        if (m_writes && m_first.padding.start >= m_first.encapsulation.start + m_image.base.partitionSize)
            return false;
        const bool isForB = m_writes == (active == 0);
        const uint32_t target = isForB ? SFS_TARGET_B : SFS_TARGET_A;
        addRewrite(target, target);
        if (m_writes) addAction(true, SFS_ACT_INVALIDATE | (isForB ? SFS_TARGET_A : SFS_TARGET_B));
        const bool isPlanned = isForB ? copyPartitionB() : copyPartitionA();
        return isPlanned && (!m_writes || sparesRunningPartition(flash));
    }

private:
    /// An image may be laid out for other places than those of the flash.
    bool sparesRunningPartition(const sfs_flash_info_s& flash) const {
        const uint32_t first = flash.populated.start, end = first + flash.base.partitionSize;
        for (uint32_t index = 0; index < m_plan.copyCount; ++index)
            for (const SfsRegion place : m_plan.copies[index].destination)
                if (place.start < end && uint32_t{place.start} + place.size > first) return false;
        return true;
    }

    void addAction(bool isWanted, uint32_t action) {
        m_plan.action[m_plan.actionCount++] = isWanted ? action : SFS_ACT_NONE;
    }

    void addRewrite(uint32_t header, uint32_t blocks) {
        addAction(m_writes, SFS_ACT_INVALIDATE | header);
        addAction(m_writes, SFS_ACT_WRITE | blocks);
        addAction(m_verifies, SFS_ACT_VERIFY | blocks);
        addAction(m_writes, SFS_ACT_VALIDATE | header);
    }

    bool addCopy(SfsRegion source, size_t partition, uint32_t start) {
        if (m_plan.copyCount >= m_plan.copies.size() || start > UINT16_MAX) return false;
        SfsCopy& copy = m_plan.copies[m_plan.copyCount++] = {source, {}};
        copy.destination[partition] = {static_cast<uint16_t>(start), source.size};
        m_plan.totalBlocks += source.size * (m_writes && m_verifies ? 2 : 1);
        return true;
    }

    bool copyFromStartThrough(SfsRegion last) {
        return last.start != 0 && addCopy({0, static_cast<uint16_t>(last.start + 1)}, 0, 0);
    }

    bool copyFiles(size_t partition, uint16_t place) {
        const uint16_t first = m_first.encapsulation.start;
        const uint16_t last = m_first.padding.start;
        return first != 0 && last >= first &&
               addCopy({first, static_cast<uint16_t>(last + 1 - first)}, partition, place);
    }

    bool copyPartitionA() {
        return addCopy(kHeaderA, 0, kHeaderA.start) && copyFiles(0, m_first.encapsulation.start);
    }

    bool copyPartitionB() {
        const SfsPartition& second = m_image.partition[1];
        if (m_writes && second.header.magic != SfsMagic::Header) return false;
        // A place that is not behind partition A would overwrite the firmware that the chip still needs.
        return second.encapsulation.start > m_first.padding.start && addCopy(kHeaderB, 1, kHeaderB.start) &&
               copyFiles(1, second.encapsulation.start);
    }

    bool copyEnd() {
        const uint32_t place = m_image.base.partitionSize * m_image.base.n_partitions + kSfsHeaderBlocks;
        return m_image.storage.size == 0 && m_first.end.start != 0 &&
               addCopy({m_first.end.start, 1}, 0, place);
    }

    const bool m_writes;
    const bool m_verifies;
    const sfs_info_s& m_image;
    const SfsPartition& m_first;
    sfs_upgrade_info_s& m_plan;
};

} // namespace

Status GenerateUpgradeInfo(uint32_t options, const sfs_info_s* image, const sfs_flash_info_s* flash,
                           sfs_upgrade_info_s* plan) {
    if (!image || !flash || !plan) return Status::InvalidUpgradeType;
    const uint32_t imagePartitions = partitionsOf(image->base);
    const uint32_t flashPartitions = partitionsOf(flash->base);
    if (imagePartitions > 2 || flashPartitions > 2) return Status::InvalidUpgradeType;

    plan->type = upgradeTable[imagePartitions][flashPartitions];
    if (plan->type == kAlternatingType && image->base.partitionSize != flash->base.partitionSize)
        plan->type = kRepartitioningType;
    plan->flags &= ~sfs_upgrade_info_s::kAlternates;
    plan->actionCount = 0;
    plan->totalBlocks = 0;

    Planner planner(options, *image, *plan);
    const bool isPlanned = plan->type == kAlternatingType ? planner.planAlternating(*flash)
                           : flashPartitions == 0         ? planner.planWithoutPartitions()
                           : flashPartitions == 1         ? planner.planOnePartition()
                                                          : planner.planBothPartitions();
    return isPlanned ? Status::Ok : Status::InvalidUpgradeType;
}

} // namespace CxAudio
