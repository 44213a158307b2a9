#pragma once

#include "Base/JsonTypes.h"

#include <boost/any.hpp>
#include <iosfwd>
#include <json/value.h>
#include <map>
#include <string>
#include <type_traits>
#include <vector>

/// Builds one JSON document, an object unless `setRootArray` is used. Members come out in ascending order of
/// their keys; setting a key again replaces its member.
///
/// A record type `T` supplies `static void serialize(JsonSerializer&, const T&)`, which writes its members
/// into the writer it is given. Use it from one thread only.
class JsonSerializer {
public:
    JsonSerializer() : m_root(Json::objectValue) {}

    template <typename T>
    void setValue(const std::string& key, const T& value) {
        m_root[key] = toJson(value);
    }
    void setValue(const std::string& key, const char* value) { m_root[key] = value; }

    /// `items` is a sequence of records or values.
    template <typename V>
    void setArray(const std::string& key, const V& items) {
        m_root[key] = arrayOf(items);
    }

    /// Makes the document itself an array; no key can be set after it.
    template <typename T>
    void setRootArray(const std::vector<T>& items) {
        m_root = arrayOf(items);
    }

    void setStringMap(const std::string& key, const std::map<std::string, std::string>& map);
    void setVectorMap(const std::string& key, const std::map<std::string, std::vector<std::string>>& map);
    void setMapMap(const std::string& key,
                   const std::map<std::string, std::map<std::string, boost::any>>& map);

    static Json::Value getMapObject(const std::map<std::string, boost::any>& map);
    static Json::Value getStringArrayObject(const std::vector<std::string>& items);
    /// Converts an int, a bool or a std::string. Anything else gives an empty object.
    static Json::Value getValueFromAny(const boost::any& value);

    /// Returns the document on one line, with a newline at its end.
    std::string serialize() const { return toText(m_root); }
    /// Returns any JSON value on one line, with a newline at its end.
    static std::string toText(const Json::Value& value);
    /// Writes the document, indented by a tab for each level. The caller opens and closes the stream.
    void serializeToFile(std::ostream& out) const;

private:
    template <typename T>
    static Json::Value toJson(const T& value) {
        if constexpr (!exists<T, PrimitiveTypes>) {
            JsonSerializer record;
            T::serialize(record, value);
            return record.m_root;
        } else if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
            if constexpr (std::is_signed_v<T>)
                return static_cast<Json::Int64>(value);
            else
                return static_cast<Json::UInt64>(value);
        } else {
            return value;
        }
    }

    template <typename V>
    static Json::Value arrayOf(const V& items) {
        Json::Value array(Json::arrayValue);
        for (const typename V::value_type& item : items)
            array.append(toJson(item));
        return array;
    }

    Json::Value m_root;
};
