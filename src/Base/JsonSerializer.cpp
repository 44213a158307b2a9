#include "Base/JsonSerializer.h"

#include <json/writer.h>

#include <memory>

namespace {

Json::StreamWriterBuilder layout(const char* indentation) {
    Json::StreamWriterBuilder builder;
    builder["indentation"] = indentation;
    builder["emitUTF8"] = true;
    builder["precision"] = 16;
    return builder;
}

} // namespace

void JsonSerializer::setStringMap(const std::string& key, const std::map<std::string, std::string>& map) {
    Json::Value& object = m_root[key] = Json::objectValue;
    for (const auto& [name, text] : map)
        object[name] = text;
}

void JsonSerializer::setVectorMap(const std::string& key,
                                  const std::map<std::string, std::vector<std::string>>& map) {
    Json::Value& object = m_root[key] = Json::objectValue;
    for (const auto& [name, texts] : map)
        object[name] = getStringArrayObject(texts);
}

void JsonSerializer::setMapMap(const std::string& key,
                               const std::map<std::string, std::map<std::string, boost::any>>& map) {
    Json::Value& object = m_root[key] = Json::objectValue;
    for (const auto& [name, values] : map)
        object[name] = getMapObject(values);
}

Json::Value JsonSerializer::getMapObject(const std::map<std::string, boost::any>& map) {
    Json::Value object(Json::objectValue);
    for (const auto& [name, value] : map)
        object[name] = getValueFromAny(value);
    return object;
}

Json::Value JsonSerializer::getStringArrayObject(const std::vector<std::string>& items) {
    return arrayOf(items);
}

Json::Value JsonSerializer::getValueFromAny(const boost::any& value) {
    if (const int* number = boost::any_cast<int>(&value)) return *number;
    if (const bool* flag = boost::any_cast<bool>(&value)) return *flag;
    if (const std::string* text = boost::any_cast<std::string>(&value)) return *text;
    return Json::objectValue;
}

std::string JsonSerializer::toText(const Json::Value& value) {
    return Json::writeString(layout(""), value) + "\n";
}

void JsonSerializer::serializeToFile(std::ostream& out) const {
    const std::unique_ptr<Json::StreamWriter> writer(layout("\t").newStreamWriter());
    writer->write(m_root, &out);
    out << std::endl;
}
