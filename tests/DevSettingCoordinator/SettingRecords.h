#pragma once

#include "Api/Settings/DeviceSettingDefs.h"
#include "Base/TypeConverter.h"
#include "Utility/Installation/PathUtils.h"

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

/// Test helpers: settings as texts, and the software-lock files.

/// `text` is the symbol, the threshold, or a number (0 and 1 for a switch). It must outlive a symbol's
/// record.
inline DevSettingDataLockable setting(int id, const char* text, LockState lock = LOCK_STATE_UNDETERMINED) {
    DevSettingDataLockable data;
    data.id = static_cast<NDevSettingId>(id);
    data.lockState = lock;
    const int type = DeviceSettingsDefs_GetType(data.id);
    if (type == DST_BOOL) data.value.boolValue = *text == '1';
    if (type == DST_INT) data.value.intValue = std::stoi(text);
    if (type == DST_SYMBOL) data.value.symbol = text;
    if (type == DST_TEXT) std::snprintf(data.value.text, sizeof data.value.text, "%s", text);
    return data;
}

inline std::string textOf(const DevSettingData& data) {
    const int type = DeviceSettingsDefs_GetType(data.id);
    if (type == DST_BOOL) return data.value.boolValue ? "1" : "0";
    if (type == DST_INT) return std::to_string(data.value.intValue);
    return type == DST_SYMBOL ? data.value.symbol : data.value.text;
}

inline std::filesystem::path lockFile(const char* name) {
    return std::filesystem::path(utf8(Corvex::PathUtils::getDeviceConfigPath())) / name;
}

inline std::string lockFileText(const char* name) {
    std::ostringstream text;
    text << std::ifstream(lockFile(name)).rdbuf();
    return text.str();
}
