#pragma once

#include "Api/Devices/DMResult.h"

#include <json/value.h>

#include <string>

/// The JSON files in which device settings are kept. `name` is a file of the folder "Corvex" in the user's
/// data directory. Both operations return DM_RESULT_FAIL when there is no such directory.
namespace SettingsFile {

/// Creates the folder and replaces the file atomically. When that fails it logs `failure` and returns
/// DM_RESULT_FAIL.
DMResult save(const char* name, const Json::Value& document, const char* failure);
/// A file that is missing or holds no JSON object is no failure; the document is then null. One that is
/// nested too deeply logs `failure` and returns DM_RESULT_FAIL.
DMResult load(const char* name, Json::Value& document, const char* failure);

/// Returns the member as a flag, a number or a text. One that is missing or of another type gives false, 0 or
/// an empty text. A number that is too large for `T` keeps its low bits.
template <typename T>
T member(const Json::Value& document, const char* key) {
    const Json::Value& value = document[key];
    if constexpr (std::is_same_v<T, bool>)
        return value.isBool() && value.asBool();
    else if constexpr (std::is_same_v<T, std::string>)
        return value.isString() ? value.asString() : "";
    else if constexpr (std::is_signed_v<T>)
        return static_cast<T>(value.isInt64() ? value.asInt64() : 0);
    else
        return static_cast<T>(value.isUInt64() ? value.asUInt64() : 0);
}

} // namespace SettingsFile
