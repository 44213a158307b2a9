#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// One key of a module's persistent store, as a key map describes it.
struct PSKey {
    std::string name;
    std::string storageFormat;
    uint64_t address = 0;
    uint64_t nWords = 0;
    bool readOnly = true;
    bool foundInKeyTableInHidMode = false;
};

/// One setting of a key map, with the key that holds it.
struct PStoreSetting {
    std::string settingId;
    std::string pskeyName;
    std::string defaultValue;
    uint64_t wordN = 0; ///< of a bit field, counted from 1
    uint64_t highBit = 0;
    uint64_t lowBit = 0;
    PSKey pskey;
    std::map<std::string, std::string> idValues; ///< the options
};

/// Reads a key map; README.md shows one. When the element "PSKeys" ends, the settings read so far are linked
/// to their keys, and those whose key is not described are dropped.
class SettingsConfigParser {
public:
    /// Returns nothing for a document that is not well-formed.
    static std::optional<std::vector<PStoreSetting>> parseXMLData(const std::string& data);

private:
    void start(std::string_view element, const char** attributes);
    void end(std::string_view element);

    std::optional<std::vector<PStoreSetting>> m_settings;
    std::optional<std::vector<PSKey>> m_keys;
    bool m_isLastSettingRecent = false; ///< false once the most recent setting has left the list
};
