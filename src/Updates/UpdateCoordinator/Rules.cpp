#include "Updates/UpdateCoordinator/Rules.h"

#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"

#include <algorithm>
#include <json/reader.h>
#include <limits>

// Looking a key up in a value that is neither an object nor null throws Json::Exception, which `parse`
// catches.

namespace Rules {
namespace {

std::string textOf(const Json::Value& value) {
    return value.isString() || value.isBool() ? value.asString() : std::string();
}

int32_t numberOf(const Json::Value& value) {
    if (!value.isNumeric() && !value.isBool()) return 0;
    const double number = value.asDouble();
    using Limits = std::numeric_limits<int32_t>;
    return number >= Limits::min() && number <= Limits::max() ? static_cast<int32_t>(number) : 0;
}

template <typename Read>
bool parse(const std::string& text, Read read) {
    try {
        Json::Value root;
        return !text.empty() && Json::Reader().parse(text, root, false) && read(std::as_const(root));
    } catch (const Json::Exception&) {
        return false;
    }
}

void readHeader(const Json::Value& root, RulesFileBase& header) {
    header.version = textOf(root["version"]);
    header.releaseDate = textOf(root["releaseDate"]);
    header.releaseNotes = textOf(root["releaseNotes"]);
    header.setId = textOf(root["setId"]);
    header.type = textOf(root["type"]);
}

void readProducts(const Json::Value& root, Products<DeviceComponent>& products) {
    const auto add = [&](const Json::Value& pid) {
        products.pidList.push_back(UpdateCoordinatorUtils::hexstr_to_int(textOf(pid)));
    };
    const Json::Value& pids = root["pidList"];
    if (pids.isArray())
        std::for_each(pids.begin(), pids.end(), add);
    else if (!pids.empty())
        add(pids);
    products.usagePage = numberOf(root["usagePage"]);
}

bool readComponent(const Json::Value& json, Component& component) {
    const Json::Value& fileType = json["fileType"];
    const Json::Value& fileName = json["fileName"];
    if (fileType.isNull() != fileName.isNull()) return false;
    if (!fileName.isNull())
        component.files.emplace_back(textOf(fileType), textOf(fileName));
    else
        for (const Json::Value& file : json["files"])
            component.files.emplace_back(textOf(file["type"]), textOf(file["name"]));
    for (const Json::Value& library : json["loadLibs"])
        component.loadLibs.emplace_back("dll", textOf(library["name"]));
    component.order = numberOf(json["order"]);
    component.version = textOf(json["version"]);
    component.description = textOf(json["description"]);
    return true;
}

void readAdditions(const Json::Value&, Component&) {}

void readAdditions(const Json::Value& json, DFUComponent& component) {
    component.type = textOf(json["type"]);
}

void readAdditions(const Json::Value& json, FWComponent& component) {
    component.maxDuration = numberOf(json["maxDuration"]);
    component.type = textOf(json["type"]);
    component.headsetId = textOf(json["headsetId"]);
}

void readAdditions(const Json::Value& json, PluginComponent& component) {
    for (const Json::Value& plugin : json["plugins"])
        component.plugins.push_back({numberOf(plugin["id"]), textOf(plugin["name"]),
                                     textOf(plugin["pluginType"]), textOf(plugin["description"])});
}

} // namespace

bool RulesFileBase::Parse(const std::string& text) {
    return parse(text, [this](const Json::Value& root) {
        readHeader(root, *this);
        return true;
    });
}

template <typename T>
bool RulesFile<T>::Parse(const std::string& text) {
    return parse(text, [this](const Json::Value& root) {
        readHeader(root, *this);
        if constexpr (std::is_base_of_v<Products<DeviceComponent>, Products<T>>) readProducts(root, *this);
        for (const Json::Value& json : root["components"]) {
            T component;
            if (!readComponent(json, component)) return false;
            readAdditions(json, component);
            components.push_back(std::move(component));
        }
        return true;
    });
}

template <typename T>
std::vector<std::string> RulesFile<T>::fileNames() const {
    std::vector<std::string> names;
    for (const T& component : components)
        for (const auto& file : component.files)
            names.push_back(file.second);
    return names;
}

template struct RulesFile<Component>;
template struct RulesFile<DeviceComponent>;
template struct RulesFile<DFUComponent>;
template struct RulesFile<FWComponent>;
template struct RulesFile<PluginComponent>;

} // namespace Rules
