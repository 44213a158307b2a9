#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Settings/DeviceSettingDefs.h"

#include <json/value.h>

#include <string>
#include <vector>

/// Reads the lists of a settings update. An entry with an unknown name or a value that does not suit it is
/// logged as an error and left out.
namespace Cloud {

/// `leftOut` gets the names of the settings that are left out.
std::vector<DevSettingDataLockable> readDeviceSettings(const Json::Value& list,
                                                       std::vector<std::string>& leftOut);
std::vector<AnyUserPref> readPreferences(const Json::Value& list);
std::vector<PluginConfig> readPluginSettings(const Json::Value& list);

/// These three accept a JSON value of any type. For a member that is missing or of another type they return
/// null, an empty text or false.
const Json::Value& memberOf(const Json::Value& object, const char* key);
std::string textOf(const Json::Value& object, const char* key);
bool flagOf(const Json::Value& object, const char* key);

/// Returns a null value unless the text is a JSON object.
Json::Value parseObject(const std::string& text);

} // namespace Cloud
