#pragma once

#include "Firmware/Handlers/PipeDFU.h"
#include "Firmware/Handlers/TuningFile.h"

#include <optional>
#include <string>
#include <vector>

class IDeviceListener;

/// Writes a tuning file into the headset of a base, over the audio link, and reads every message back. The
/// version comes last and only after all other bytes, so that an interrupted update is not taken for done.
/// `TuningAudio` changes the base's audio settings for the time of the update. Without a headset the update
/// fails.
class TuningDFU final : public PipeDFU {
public:
    TuningDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager);

    bool ValidateSKU(int, const wchar_t*) override { return true; }

private:
    using Message = std::vector<uint8_t>;

    void RunUpdate() override;

    // `update` and `tune` return the error's text, or null after a success.
    const wchar_t* update();
    const wchar_t* tune(IDevice& base, const TuningFile& file);

    bool enable_audio_link_wait(IDeviceListener& listener) const;
    bool write_tuning_file(const TuningFile& file, size_t longestRun);
    bool write_and_verify_line_with_retries(const Message& message);
    bool write_and_verify_line(const Message& message);
    /// Returns what the headset holds at the addresses that the request names, or nothing when it does not
    /// answer. An answer about other addresses is one that comes late, and is skipped.
    std::optional<Message> readBack(const Message& request);

    std::wstring m_productName;
};
