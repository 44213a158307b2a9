#include "Base/JsonDeSerializer.h"

#include "Base/Trace.h"

#include <cstring>
#include <json/reader.h>
#include <memory>
#include <sstream>

namespace {

/// What was read before a fault stays in `root`.
bool parse(const std::string& text, Json::Value& root) {
    Json::CharReaderBuilder builder;
    builder["collectComments"] = false;
    const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    try {
        return reader->parse(text.data(), text.data() + text.size(), &root, nullptr);
    } catch (const std::exception&) { // nested too deeply
        root = {};
        return false;
    }
}

/// Returns what can be read of the stream. A buffer that fails, such as that of a folder, throws;
/// `operator<<` catches that.
std::string restOf(std::istream& stream) {
    std::ostringstream text;
    text << stream.rdbuf();
    return text.str();
}

template <typename T>
bool hasKindOf(const Json::Value& value) {
    // The library's own tests take 5.0 for an integer and 5 for a double.
    const bool isInteger = value.type() == Json::intValue || value.type() == Json::uintValue;
    if constexpr (std::is_same_v<T, bool>)
        return value.isBool();
    else if constexpr (std::is_same_v<T, int>)
        return isInteger && value.isInt();
    else if constexpr (std::is_same_v<T, unsigned int>)
        return isInteger && !value.isInt();
    else if constexpr (std::is_same_v<T, float>)
        return value.isNumeric() || value.isBool();
    else if constexpr (std::is_same_v<T, double>)
        return value.type() == Json::realValue;
    else if constexpr (std::is_same_v<T, std::string>)
        return value.isString();
    else
        return isInteger || value.isBool();
}

template <typename T>
T convertTo(const Json::Value& value) {
    if constexpr (std::is_same_v<T, long long>)
        return value.asInt64();
    else if constexpr (std::is_same_v<T, unsigned long long>)
        return value.asUInt64();
    else
        return value.as<T>();
}

} // namespace

template <typename T>
bool JsonDeSerializer::read(const Json::Value& value, T& out, Kind kind) {
    if (kind == Kind::Exact && !hasKindOf<T>(value)) return false;
    try {
        out = convertTo<T>(value);
        return true;
    } catch (const std::exception&) { // too large for the type, or nothing that it can hold
        return false;
    }
}

// clang-format off
template bool JsonDeSerializer::read(const Json::Value&, bool&, Kind);
template bool JsonDeSerializer::read(const Json::Value&, int&, Kind);
template bool JsonDeSerializer::read(const Json::Value&, unsigned int&, Kind);
template bool JsonDeSerializer::read(const Json::Value&, float&, Kind);
template bool JsonDeSerializer::read(const Json::Value&, double&, Kind);
template bool JsonDeSerializer::read(const Json::Value&, long long&, Kind);
template bool JsonDeSerializer::read(const Json::Value&, unsigned long long&, Kind);
template bool JsonDeSerializer::read(const Json::Value&, std::string&, Kind);
// clang-format on

JsonDeSerializer::JsonDeSerializer(const std::string& text) : m_isSound(parse(text, m_root)) {}

JsonDeSerializer::JsonDeSerializer(std::istream& stream) : JsonDeSerializer(restOf(stream)) {}

std::vector<std::string> JsonDeSerializer::getMemberNames() const {
    return m_root.isObject() ? m_root.getMemberNames() : std::vector<std::string>();
}

const Json::Value* JsonDeSerializer::find(const char* key) const {
    return m_root.isObject() ? m_root.find(key, key + std::strlen(key)) : nullptr;
}

void JsonDeSerializer::logWrongValue(const char* key) {
    LOG_DEBUG("\"" + std::string(key) + "\" is not member of json message or of wrong type");
}

void JsonDeSerializer::logNoObject(const char* key) {
    LOG_DEBUG("expected \"" + std::string(key) + "\" to be complex json object type");
}

void JsonDeSerializer::logNoArray(const char* key, bool ofPrimitives) {
    LOG_DEBUG("expected \"" + std::string(key) + "\" to be json array (of " +
              (ofPrimitives ? "integral types)" : "") + " object type");
}
