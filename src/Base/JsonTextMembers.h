#pragma once

#include "Base/JsonDeSerializer.h"
#include "Base/JsonSerializer.h"

#include <string>

/// A text of a record with its JSON key. One table of them serves both writing and reading.
template <typename Record>
struct JsonTextMember {
    const char* key;
    std::string Record::*text;
};

template <typename Record, size_t Size>
void writeTextMembers(JsonSerializer& writer, const JsonTextMember<Record> (&members)[Size],
                      const Record& record) {
    for (const auto& [key, text] : members)
        writer.setValue(key, record.*text);
}

/// A text that is missing reads as empty.
template <typename Record, size_t Size>
Record readTextMembers(const JsonDeSerializer& reader, const JsonTextMember<Record> (&members)[Size]) {
    Record record;
    for (const auto& [key, text] : members)
        reader.getValue(key, record.*text);
    return record;
}
