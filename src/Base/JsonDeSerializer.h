#pragma once

#include "Base/JsonTypes.h"

#include <concepts>
#include <iosfwd>
#include <json/value.h>
#include <string>
#include <vector>

/// A forgiving reader of JSON documents: a member that is missing or of the wrong kind gives the type's
/// default and one debug line, never a failure. A text that cannot be parsed is read up to the error.
///
/// A record type `T` supplies `static T deserialize(JsonDeSerializer&)` and reads its own members there; or a
/// class `D` reads it with `static void deserialize(JsonDeSerializer&, T&)`. Use it from one thread only.
class JsonDeSerializer {
public:
    explicit JsonDeSerializer(const std::string& text);
    /// Reads the rest of the stream.
    explicit JsonDeSerializer(std::istream& stream);
    template <std::same_as<Json::Value> Value>
    explicit JsonDeSerializer(const Value& root) : m_root(root) {}

    /// Reads bool, int, unsigned int, float, double, long long, unsigned long long or std::string.
    ///
    /// The JSON value must match the type closely, as the product's files and servers expect: `int` refuses
    /// 5.0, `double` refuses 5 while `float` accepts it, `unsigned int` accepts only numbers above the
    /// largest `int`, and the 64-bit integers read true as 1.
    template <typename T>
    requires exists<T, PrimitiveTypes>
    void getValue(const char* key, T& out) const {
        out = T();
        if (!tryGetValue(key, out)) logWrongValue(key);
    }

    /// Reads like `getValue`, but returns whether there was such a value and logs nothing.
    template <typename T>
    requires exists<T, PrimitiveTypes>
    bool tryGetValue(const char* key, T& out) const {
        const Json::Value* const value = find(key);
        return value && read(*value, out, Kind::Exact);
    }

    /// Reads a nested object; null reads as an object without members.
    template <typename T>
    requires(!exists<T, PrimitiveTypes>) void getValue(const char* key, T& out) const {
        out = T();
        const Json::Value* const value = find(key);
        if (!value || !(value->isObject() || value->isNull())) return logNoObject(key);
        JsonDeSerializer reader(*value);
        out = T::deserialize(reader);
    }

    /// Reads a nested object through `D::deserialize(reader, out)`. `out` is left as it was when there is no
    /// such object.
    template <typename D, typename T>
    requires(!std::same_as<D, T>) void getValue(const char* key, T& out) const {
        const Json::Value* const value = find(key);
        if (!value || !(value->isObject() || value->isNull())) return logNoObject(key);
        JsonDeSerializer reader(*value);
        D::deserialize(reader, out);
    }

    /// Appends one item per element to `out`. Values are converted as far as possible: in an array of texts
    /// null is an empty text and true is "true".
    template <typename T>
    void getArray(const char* key, std::vector<T>& out) const {
        constexpr bool isPrimitive = exists<T, PrimitiveTypes>;
        const Json::Value* const array = find(key);
        if (!array || !(array->isArray() || array->isNull())) return logNoArray(key, isPrimitive);
        for (const Json::Value& element : *array) {
            if constexpr (isPrimitive) {
                T item{};
                read(element, item, Kind::Any);
                out.push_back(std::move(item));
            } else {
                JsonDeSerializer reader(element);
                out.push_back(T::deserialize(reader));
            }
        }
    }

    /// Whether the whole text could be parsed.
    bool isSound() const { return m_isSound; }
    /// Tells a missing optional key from an empty one.
    bool isMember(const std::string& key) const { return find(key.c_str()) != nullptr; }
    /// Returns whether the member exists and is not null.
    bool hasValue(const char* key) const {
        const Json::Value* const value = find(key);
        return value && !value->isNull();
    }
    bool isObject() const { return m_root.isObject(); }
    /// Returns the names in ascending order, and none when the document is no object.
    std::vector<std::string> getMemberNames() const;

private:
    const Json::Value* find(const char* key) const;

    enum class Kind { Exact, Any };
    /// Returns false, and leaves `out` alone, when the value has another kind than the type or does not fit
    /// into it. Defined for the eight types that `getValue` names.
    template <typename T>
    static bool read(const Json::Value& value, T& out, Kind kind);

    static void logWrongValue(const char* key);
    static void logNoObject(const char* key);
    static void logNoArray(const char* key, bool ofPrimitives);

    Json::Value m_root;
    bool m_isSound = true;
};
