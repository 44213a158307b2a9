#pragma once

#include "tools/virtual-headset/DescriptorBuilder.h"
#include "tools/virtual-headset/HidSocketDevice.h"
#include "tools/virtual-headset/PlayedDevice.h"

#include <optional>

/// What a first-generation headset keeps: ring tones and volumes in feature reports, and the lock word, the
/// password and the serial numbers behind its command report. It has no lock of its own; `say` runs inside
/// its operations.
class HeadsetSettings {
public:
    using Report = HidSocketDevice::Report;
    enum ReportId : uint8_t { Commands = 5, RingTones = 6, Volumes = 8, Protection = 9 };

    explicit HeadsetSettings(Say say) : m_say(std::move(say)) {}

    /// Adds its reports to a descriptor.
    static void describe(DescriptorBuilder& builder);

    /// Nothing when the feature report is not one of its own.
    std::optional<Report> readFeature(uint8_t id) const;
    /// Returns false when the report is not one that can be written, or is too short.
    bool writeFeature(const Report& report);
    /// Takes a command report, and returns the input report that answers it, if any.
    std::optional<Report> perform(const Report& report);

private:
    const Say m_say;
    uint16_t m_ringTones = 0x24;
    uint16_t m_volumes = 0x2AA;
    Report m_lockWord = Report(4);
    Report m_password;
};
