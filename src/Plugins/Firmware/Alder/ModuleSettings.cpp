#include "Plugins/Firmware/Alder/ModuleSettings.h"

#include "Api/Devices/ProductIds.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <algorithm>
#include <string>
#include <string_view>

namespace {

// clang-format off
constexpr struct {
    std::span<const ProductRange> products;
    std::wstring_view names[8];
} SupportedSettings[] = {
    {ProductSet::kModuleWithPhoneNumber,
     {L"language", L"parlantaPhoneNumber", L"enableDonDoff", L"enableA2DP", L"enableUnMuteVoicePrompt"}},
    {ProductSet::kModuleWithVoiceAnswer,
     {L"enableIncomingCallerAnnouncement", L"language", L"enableMuteVoicePrompt", L"muteReminderTimeout",
      L"enableDonDoff", L"enableA2DP", L"enableAnswerIgnoreVR", L"enablemSBCWidebandMobile"}},
    {ProductSet::kJ4XX,
     {L"language", L"enableUnMuteVoicePrompt", L"SetMuteOnFrequency", L"enableDonDoff"}},
};

constexpr std::string_view NonConvertableSettings[] = {"language", "SetMuteOnFrequency", "muteReminderTimeout"};
// clang-format on

/// `translate` gets each option's id and value. It returns the translation, or null when the option does not
/// match.
template <typename Translate>
std::string throughOptions(const OptionNameValueMap& options, const std::string& name,
                           const std::string& text, Translate translate) {
    if (std::ranges::count(NonConvertableSettings, name) != 0) return text;
    if (const auto setting = options.find(name); setting != options.end())
        for (const auto& [id, value] : setting->second)
            if (const std::string* const result = translate(id, value)) return *result;
    LOG_INFO("None of predefined values matches. Using '%s' value for setting '%s'", text.c_str(),
             name.c_str());
    return text;
}

} // namespace

bool isSupportedSetting(int32_t productId, std::wstring_view name) {
    return !name.empty() && std::ranges::any_of(SupportedSettings, [&](const auto& row) {
        return isIn(row.products, productId) && std::ranges::count(row.names, name) != 0;
    });
}

std::string valueFromOption(const OptionNameValueMap& options, const std::string& name,
                            const std::string& id) {
    return throughOptions(options, name, id, [&](const std::string& option, const std::string& value) {
        return option == id ? &value : nullptr;
    });
}

std::string idFromOption(const OptionNameValueMap& options, const std::string& name,
                         const std::string& value) {
    const auto number = ConvertTo<uint32_t>::From(value, base::hex);
    return throughOptions(options, name, value, [&](const std::string& id, const std::string& option) {
        return BTSettingsUtils::numberOf(wide(option)) == number ? &id : nullptr;
    });
}
