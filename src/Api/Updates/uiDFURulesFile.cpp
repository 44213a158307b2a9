#include "Api/Updates/uiDFURulesFile.h"

#include "Api/Devices/FirmwareProducts.h"
#include "Base/JsonDeSerializer.h"
#include "Portico/LogWriter.h"
#include "Utility/Files/Unzipper.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

namespace {

constexpr int32_t kFixedDuration = 40;

bool refuse(const char* reason) {
    LogWriter_warn(reason, "bool uiDecodeRulesFile(std::string, uiDFURulesFile&)", "uiDecodeRulesFile");
    return false;
}

/// The "languageId" of a component, or 0.
struct ComponentLanguage {
    int32_t id = 0;

    static ComponentLanguage deserialize(JsonDeSerializer& reader) {
        std::string text;
        reader.getValue("languageId", text);
        return {static_cast<int32_t>(std::strtol(text.c_str(), nullptr, text.starts_with("0x") ? 16 : 10))};
    }
};

std::optional<uint16_t> parseProductId(const std::string& text) {
    std::istringstream stream(text);
    uint16_t id = 0;
    return stream >> std::hex >> id && stream.eof() ? std::optional(id) : std::nullopt;
}

} // namespace

uiDFURulesFile uiDFURulesFile::deserialize(const std::string& text) {
    const JsonDeSerializer reader(text);
    uiDFURulesFile rules;
    reader.getValue("setid", rules.setId);
    reader.getValue("releaseDate", rules.releaseDate);
    reader.getValue("version", rules.version);
    reader.getValue("releaseNotes", rules.releaseNotes);
    reader.getValue("type", rules.type);
    reader.getArray("components", rules.components);

    std::vector<ComponentLanguage> languages;
    reader.getArray("components", languages);
    for (const auto [id] : languages)
        if (id != 0 && std::ranges::count(rules.languageIds, id) == 0) rules.languageIds.push_back(id);
    return rules;
}

bool uiDecodeRulesFile(const std::string& archivePath, uiDFURulesFile& rules) {
    const std::optional<std::string> text = Corvex::readEntry(archivePath, "rules.json");
    if (!text) return refuse("FW decoding failed: Could not retrieve rules.json file. Invalid archive?");

    constexpr char kInvalid[] = "FW decoding: Invalid pid. invalid rules.json formatting";
    if (!JsonDeSerializer(*text).isSound()) return refuse(kInvalid);
    rules = uiDFURulesFile::deserialize(*text);
    rules.productId = '0';
    if (rules.type != "firmware") return true;

    const auto productId = rules.components.empty() ? std::nullopt : parseProductId(rules.components[0].pid);
    if (!productId) return refuse(kInvalid);
    rules.productId = rules.components[0].pid;
    rules.updateDuration = isIn(ProductSet::kFixedUpdateDuration, *productId)
                               ? kFixedDuration
                               : UpdateDuration::CalculateUpdateDuration(rules.components);
    return true;
}
