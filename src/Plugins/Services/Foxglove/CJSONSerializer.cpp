#include "Plugins/Services/Foxglove/CJSONSerializer.h"

#include "Base/JsonSerializer.h"
#include "Base/TypeConverter.h"

void CJSONSerializer::addValue(const char* key, const std::wstring& value) {
    m_root[key] = utf8(value);
}

void CJSONSerializer::addValue(const char* key, const TextSerializablePtr& object) {
    if (object) m_root[key] = toJson(object);
}

Json::Value CJSONSerializer::toJson(const TextSerializablePtr& object) {
    CJSONSerializer nested;
    object->serialize(nested);
    return nested.m_root;
}

std::string CJSONSerializer::write() const {
    return JsonSerializer::toText(m_root);
}
