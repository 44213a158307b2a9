#include "Config/ConfigurationChanges.h"

#include <algorithm>
#include <string>

namespace {

/// These keys only make sense together, so the values of two runs are never mixed.
constexpr const char* kTokenKeys[] = {"authToken",  "refreshToken",    "accessTokenExpiration", "tenantId",
                                      "authUrl",    "endUserEndpoint", "loggingEndpoint",       "apiEndpoint",
                                      "apiVersion", "vdiAuth"};

/// A plug-in's entry is identified by its id, and a preference's by the name of its member other than
/// "locked".
bool isSameEntry(const Json::Value& entry, const Json::Value& other) {
    if (!other.isObject()) return false;
    if (entry.isMember("pluginId")) return entry["pluginId"] == other["pluginId"];
    return std::ranges::any_of(entry.getMemberNames(), [&](const std::string& key) {
        return key != "locked" && other.isMember(key);
    });
}

void applyChangedEntries(Json::Value& file, const Json::Value& before, const Json::Value& after) {
    if (!file.isArray()) file = Json::arrayValue;
    for (const Json::Value& entry : after) {
        if (std::find(before.begin(), before.end(), entry) != before.end()) continue;
        bool found = false;
        for (Json::Value& stored : file) {
            if (!isSameEntry(entry, stored)) continue;
            stored = entry;
            found = true;
        }
        if (!found) file.append(entry);
    }
}

} // namespace

void applyChanges(Json::Value& file, const Json::Value& before, const Json::Value& after) {
    for (const std::string& key : after.getMemberNames()) {
        if (after[key] == before[key]) continue;
        if (after[key].isArray())
            applyChangedEntries(file[key], before[key], after[key]);
        else
            file[key] = after[key];
    }
    const auto hasChanged = [&](const char* key) { return after[key] != before[key]; };
    if (!after.isMember("authToken") || std::ranges::none_of(kTokenKeys, hasChanged)) return;
    for (const char* key : kTokenKeys)
        file[key] = after[key];
}
