#pragma once

#include <json/value.h>
#include <memory>
#include <string>
#include <vector>

class CJSONSerializer;

/// An object that can be part of an answer. It writes its own members.
class ITextSerializable {
public:
    virtual ~ITextSerializable() = default;
    virtual void serialize(CJSONSerializer& serializer) const = 0;
};

using TextSerializablePtr = std::shared_ptr<ITextSerializable>;
using ListTextSerializable = std::vector<TextSerializablePtr>;

/// Builds one JSON object. Members come out in ascending order of their keys; a key written again replaces
/// the first. Clients rely on the text "" in place of an empty list.
class CJSONSerializer {
public:
    // clang-format off
    void addValue(const char* key, int value)                  { m_root[key] = value; }
    void addValue(const char* key, bool value)                 { m_root[key] = value; }
    void addValue(const char* key, const char* value)          { m_root[key] = value; }
    void addValue(const char* key, const std::string& value)   { m_root[key] = value; }
    void addValue(const char* key, const std::vector<int>& list)         { addList(key, list); }
    void addValue(const char* key, const std::vector<std::string>& list) { addList(key, list); }
    void addValue(const char* key, const ListTextSerializable& list)     { addList(key, list); }
    // clang-format on
    /// Written as UTF-8.
    void addValue(const char* key, const std::wstring& value);
    void addValue(const char* key, const wchar_t* value) { addValue(key, std::wstring(value)); }
    /// Null leaves the key out.
    void addValue(const char* key, const TextSerializablePtr& object);

    /// The object on one line, with a line feed at its end.
    std::string write() const;

private:
    template <typename T>
    static Json::Value toJson(const T& value) {
        return value;
    }
    static Json::Value toJson(const TextSerializablePtr& object);

    template <typename T>
    void addList(const char* key, const std::vector<T>& list) {
        Json::Value& member = m_root[key] = "";
        if (!list.empty()) member = Json::arrayValue;
        for (const T& element : list)
            member.append(toJson(element));
    }

    Json::Value m_root{Json::objectValue};
};
