#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

/// The bytes that the "SetNvs" lines of a tuning file put into a headset's EEPROM.
struct TuningFile {
    static constexpr uint16_t kVersionAddress = 0x20B;

    /// Bytes at consecutive addresses.
    struct Run {
        uint16_t address = 0;
        std::vector<uint8_t> values;
    };

    /// Returns nothing when the text has no "SetNvs" line, or when a line has fewer bytes than its count
    /// says.
    static std::optional<TuningFile> parse(const std::string& text);

    /// Returns all of `bytes` as runs of at most `longest` bytes, by rising address.
    std::vector<Run> runs(size_t longest) const;

    std::map<uint16_t, uint8_t> bytes; ///< without those of the version
    Run version{kVersionAddress, {0, 0}};
};
