#include "Api/Firmware/BTDeviceSettingParams.h"

#include "Api/Firmware/FirmwareTypes.h"

#include <algorithm>
#include <cwchar>
#include <utility>

namespace DFUParam {

BTDeviceSettingParams make(std::wstring_view name, std::wstring_view value) {
    BTDeviceSettingParams setting;
    setTextField(setting.psKeyName, name);
    setTextField(setting.psKeyValue, value);
    return setting;
}

const wchar_t* find(Settings settings, std::wstring_view name) {
    for (const BTDeviceSettingParams& setting : settings)
        if (setting.psKeyName == name) return setting.psKeyValue;
    return nullptr;
}

std::optional<int32_t> languageId(Settings settings) {
    const wchar_t* const text = find(settings, kLanguageId);
    if (!text) return std::nullopt;
    wchar_t* end = nullptr;
    const long long number = std::wcstoll(text, &end, 0);
    if (end == text || !std::in_range<int32_t>(number)) return std::nullopt;
    return static_cast<int32_t>(number);
}

bool isRecovery(Settings settings) {
    return std::ranges::any_of(settings, [](const BTDeviceSettingParams& setting) {
        return std::wcscmp(setting.psKeyName, kRecovery) == 0 &&
               std::wcscmp(setting.psKeyValue, L"true") == 0;
    });
}

} // namespace DFUParam
