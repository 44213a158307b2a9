#pragma once

#include "Plugins/Firmware/Alder/BTSettingsUtils.h"

#include <string>
#include <string_view>

/// Whether the user is shown this setting of the product.
bool isSupportedSetting(int32_t productId, std::wstring_view name);

/// These translate between the id of a setting's option and the value in its key. What matches no option
/// passes unchanged, and so do the settings that are plain numbers.
std::string valueFromOption(const OptionNameValueMap& options, const std::string& name,
                            const std::string& id);
std::string idFromOption(const OptionNameValueMap& options, const std::string& name,
                         const std::string& value);
