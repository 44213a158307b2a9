#pragma once

#include "tools/virtual-headset/UpdatableDevice.h"

#include <chrono>
#include <map>

/// A base whose headset takes tuning bytes through the data pipe (report 3) while the audio link is up. Its
/// image is the written bytes by rising address, from the moment when the version is written.
class TuningDevice final : public UpdatableDevice {
public:
    struct Quirks {
        uint16_t usagePage = 0xFFA0;          ///< of the top-level collection
        uint8_t headsetType = 1;              ///< 0 without a headset
        int badAddress = -1;                  ///< this cell keeps no value
        std::chrono::milliseconds workTime{}; ///< for each answer
        size_t slowRead = 0;                  ///< counted from 1; its answer takes `slowTime`
        std::chrono::milliseconds slowTime{};
        size_t refusedSetting = 0; ///< counted from 1; it refuses to tell this one, once
    };

    explicit TuningDevice(PlayOptions options) : TuningDevice(std::move(options), Quirks()) {}
    TuningDevice(PlayOptions options, Quirks quirks)
        : UpdatableDevice(std::move(options)), m_quirks(quirks) {}
    ~TuningDevice() override { powerOff(); }

    /// Whether the link is down, audio sensing on and the band wide, as at the start.
    bool hasItsAudioSettings() const;

private:
    HidSocketDevice::Description describe(Mode mode) const override;
    Status handle(Request request, Bytes& report) override;
    void forgetTransfer() override { m_isLinkUp = false; }

    void pipe(Bytes message);

    const Quirks m_quirks;
    bool m_isLinkUp = false;
    size_t m_reads = 0;
    size_t m_settingReads = 0;
    uint8_t m_sensing = 1;
    uint8_t m_bandwidth = 0x04; ///< wide band for VoIP
    std::map<int, uint8_t> m_eeprom;
};
