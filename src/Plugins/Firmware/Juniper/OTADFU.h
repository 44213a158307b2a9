#pragma once

#include "Plugins/Firmware/Common/OverTheAir/OTAHandler.h"

#include <optional>
#include <vector>

/// Writes an image into a headset's firmware partition, or a language pack into a partition that is free or
/// whose language is given up. After a pack the headset speaks its language. After an image it speaks the
/// requested language or else the one before, if it has that.
class OTADFU : public OTAHandler {
public:
    OTADFU(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
           IDeviceManagerInternal*, const AdditionalFWParams* params)
        : OTAHandler(kGlimraFamily, devicePath, fileName, deviceManager, params) {}

    /// Keeps the short or the full images, and the pack of one language unless the headset has it and will
    /// speak it anyway. In a recovery the first image becomes a component of DFU_FILE_USB.
    void DFUFileDescriptorFilter(Plan& plan, const std::vector<BTDeviceSettingParams>& settings) override;

private:
    using Partitions = std::vector<GlimraPartitionInfo>;

    void keepRequestedPack(Plan& plan, uint16_t language, bool hasFirmware);
    void dropInstalledPack(Plan& plan);
    static void keepFallbackPack(Plan& plan);

    const wchar_t* update() override;
    bool isImage() const { return m_component.fileType == DFU_FILE_HEADSET_OTA; }
    uint16_t language() const { return static_cast<uint16_t>(m_component.languageId); }

    /// Ends the run with `failure` when the headset has fewer than three partitions.
    Partitions EnumeratePartitions(const char* failure);
    std::optional<GlimraPartitionInfo> FindSuitablePartition(const Partitions& partitions) const;
    /// Returns the number of the partition to write, which it frees first where that is needed.
    uint16_t makeRoom();
    bool TransferFile(uint32_t blockSize, uint32_t ackEvery);
    std::optional<uint32_t> openForWrite();
    void installImage();
    void installLanguage(uint16_t target);
    bool selectLanguage(uint16_t id);
};
