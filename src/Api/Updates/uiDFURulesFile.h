#pragma once

#include "Api/Updates/UpdateDuration.h"

#include <string>
#include <vector>

/// What the page shows of an update archive before the user starts the update. Texts are UTF-8.
struct uiDFURulesFile {
    std::string setId;
    std::string releaseDate;
    std::string version;
    std::string releaseNotes;
    std::string productId; ///< hexadecimal, as the first component has it; "0" unless the type is "firmware"
    std::string type;
    int32_t updateDuration = 0;
    std::vector<UpdateDuration::FWUComponent> components;
    std::vector<int32_t> languageIds; ///< of the voice prompts in the archive, each once

    /// Reads the text of a "rules.json". It leaves the product id and the duration empty.
    static uiDFURulesFile deserialize(const std::string& text);
};

/// Reads the "rules.json" of the archive. Returns false, with a warning in the log, when there is none, when
/// it is no JSON, or when a firmware archive names no product.
bool uiDecodeRulesFile(const std::string& archivePath, uiDFURulesFile& rules);
