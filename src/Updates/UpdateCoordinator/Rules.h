#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

/// The file "rules.json" of an update archive, as the jobs read it. Texts are UTF-8. Every key is optional,
/// and a value of another type is converted or reads as empty. The firmware-update manager reads other keys
/// of the same file.
namespace Rules {

struct Component {
    int32_t order = 0;                                         ///< components are applied in ascending order
    std::vector<std::pair<std::string, std::string>> files;    ///< the type and the name of each
    std::vector<std::pair<std::string, std::string>> loadLibs; ///< "dll" and the name of each
    std::string version;
    std::string description;
};

struct DeviceComponent : Component {};

struct DFUComponent : Component {
    std::string type;
};

struct FWComponent : Component {
    std::string type;
    int32_t maxDuration = 0;
    std::string headsetId;
};

struct Plugin {
    int32_t id = 0;
    std::string name;
    std::string pluginType;
    std::string description;
};

struct PluginComponent : Component {
    std::vector<Plugin> plugins;
};

inline bool operator<(const PluginComponent& left, const PluginComponent& right) {
    return left.order < right.order;
}

inline bool operator<(const Plugin& left, const Plugin& right) {
    return left.id < right.id;
}

struct RulesFileBase {
    std::string version;
    std::string releaseNotes;
    std::string setId;
    std::string releaseDate;
    std::string type; ///< "firmware" or "software", in any case

    /// Returns false when the text is no JSON object. Never throws.
    bool Parse(const std::string& text);
};

/// The products that the rules are for. Only the rules of devices and of their update handlers name them.
template <typename T>
struct Products {};
template <>
struct Products<DeviceComponent> {
    std::vector<int32_t> pidList;
    int32_t usagePage = 0;
};
template <>
struct Products<DFUComponent> : Products<DeviceComponent> {};

/// `T` is `Component` or one of the structures derived from it.
template <typename T>
struct RulesFile : RulesFileBase, Products<T> {
    std::vector<T> components;

    /// Appends to the lists. It also returns false at a component that is no object or has only one of
    /// "fileType" and "fileName"; the components before that one stay.
    bool Parse(const std::string& text);

    /// The names of all components' files.
    std::vector<std::string> fileNames() const;
};

} // namespace Rules
