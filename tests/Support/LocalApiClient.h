#pragma once

#include "Api/ITesselRestAPI.h"

#include <json/value.h>

#include <ostream>
#include <string>
#include <vector>

/// Calls the local REST API as the page does.
class LocalApiClient {
public:
    /// Without an API of its own it takes the runtime's.
    explicit LocalApiClient(ITesselRestAPI* api = nullptr) : m_api(api) {}

    /// `request` is "service/command?fields". Returns null when there is no answer.
    Json::Value operator()(const std::string& request) const;
    /// Waits for the next change of this kind that has not been taken yet, and returns it, or null.
    Json::Value takeChange(const std::string& kind);

private:
    ITesselRestAPI* const m_api;
    int64_t m_nextChange = 0;
    std::vector<Json::Value> m_changes;
};

namespace Json {
/// Lets GoogleTest show a value as JSON.
inline void PrintTo(const Value& value, std::ostream* out) {
    *out << value.toStyledString();
}
} // namespace Json
