#include "Plugins/Firmware/Alder/SettingsConfigParser.h"

#include "Base/Trace.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <expat.h>
#include <memory>
#include <string_view>

namespace {

class Attributes {
public:
    explicit Attributes(const char** pairs) : m_pairs(pairs) {}

    const char* text(std::string_view name, const char* absent = "") const {
        for (const char** pair = m_pairs; *pair; pair += 2)
            if (name == pair[0]) return pair[1];
        return absent;
    }
    uint64_t number(std::string_view name, int base = 10) const {
        return std::strtoull(text(name), nullptr, base);
    }
    bool flag(std::string_view name, bool absent) const {
        const char* rest = text(name, absent ? "1" : "0");
        rest += std::strspn(rest, " \t");
        if (*rest == '+' || *rest == '-') ++rest;
        rest += std::strspn(rest, "0");
        return std::strspn(rest, "YyTt123456789") != 0;
    }

private:
    const char** const m_pairs;
};

PSKey pskeyFrom(const Attributes& given) {
    return {.name = given.text("name"),
            .storageFormat = given.text("storageFormat"),
            .address = given.number("address", 16),
            .nWords = given.number("nWords"),
            .readOnly = given.flag("readOnly", true),
            .foundInKeyTableInHidMode = given.flag("foundInKeyTableInHidMode", false)};
}

PStoreSetting settingFrom(const Attributes& given) {
    return {.settingId = given.text("id"),
            .pskeyName = given.text("psKey"),
            .defaultValue = given.text("default"),
            .wordN = given.number("wordN"),
            .highBit = given.number("highBit"),
            .lowBit = given.number("lowBit"),
            .pskey = {},
            .idValues = {}};
}

} // namespace

std::optional<std::vector<PStoreSetting>> SettingsConfigParser::parseXMLData(const std::string& data) {
    const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate(nullptr),
                                                                              XML_ParserFree);
    if (!parser || data.size() > INT_MAX) return std::nullopt;
    SettingsConfigParser delegate;
    XML_SetUserData(parser.get(), &delegate);
    XML_SetElementHandler(
        parser.get(),
        [](void* self, const char* name, const char** attributes) {
            static_cast<SettingsConfigParser*>(self)->start(name, attributes);
        },
        [](void* self, const char* name) { static_cast<SettingsConfigParser*>(self)->end(name); });
    if (XML_Parse(parser.get(), data.data(), static_cast<int>(data.size()), XML_TRUE) == XML_STATUS_OK)
        return delegate.m_settings.value_or(std::vector<PStoreSetting>());

    LOG_DEBUG("SettingsConfigParser:parseErrorOccurred: error = %s",
              XML_ErrorString(XML_GetErrorCode(parser.get())));
    LOG_DEBUG("WebInterfaceManager:parseReceivedData: Error: parsing was failed");
    return std::nullopt;
}

void SettingsConfigParser::start(std::string_view element, const char** attributes) {
    const Attributes given(attributes);
    if (element == "PStoreSettings") {
        m_settings.emplace();
        m_isLastSettingRecent = false;
    } else if (element == "PStoreSetting" && m_settings) {
        m_settings->push_back(settingFrom(given));
        m_isLastSettingRecent = true;
    } else if (element == "Option" && m_isLastSettingRecent) {
        m_settings->back().idValues[given.text("id")] = given.text("value");
    } else if (element == "PSKeys") {
        m_keys.emplace();
    } else if (element == "PSKey" && m_keys) {
        m_keys->push_back(pskeyFrom(given));
    }
}

void SettingsConfigParser::end(std::string_view element) {
    if (element != "PSKeys") return;
    if (m_settings && m_keys) {
        std::vector<PStoreSetting> linked;
        for (PStoreSetting& setting : *m_settings) {
            const auto key = std::ranges::find(*m_keys, setting.pskeyName, &PSKey::name);
            if (key != m_keys->end())
                linked.emplace_back(std::move(setting)).pskey = *key;
            else if (&setting == &m_settings->back())
                m_isLastSettingRecent = false;
        }
        m_settings = std::move(linked);
    }
    m_keys.reset();
}
