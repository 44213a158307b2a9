#pragma once

#include "Api/Sessions/IPlugin.h"
#include "Api/Sessions/Singleton.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Portico/Export.h"
#include "Portico/FileInfo.h"

#include <cstdint>
#include <iterator>
#include <span>
#include <string_view>

/// What a plug-in library is made of: a table with one row for each of its plug-ins, and the exported
/// functions that the session manager looks for, made from that table. In one source file of the module:
///
///     // id    display name          class name          type                   executable …
///     constexpr PluginEntry kPlugins[] = {
///         {3600, PluginName::Larkspur, L"CLarkspurPlugin", PluginType::Softphone,
///         PluginExecutable::Larkspur,
///          {.initOnLoad = true, .canBeDefault = true}, pluginObject<CLarkspurPlugin>},
///     };
///     TESSEL_PLUGIN_LIBRARY(kPlugins)
///     TESSEL_PLUGIN_RELEASE(kPlugins) // without it the objects live until the program ends

/// A plug-in's one object. `T` has a default constructor, which starts nothing.
struct PluginObject {
    IPlugin* (*get)();
    void (*release)();
};
template <typename T>
inline constexpr PluginObject pluginObject{[]() -> IPlugin* { return Singleton<T>::GetInstance(); },
                                           &Singleton<T>::ReleaseInstance};

struct PluginFlags {
    bool initOnLoad = false; ///< see PluginProperties
    bool active = false;
    bool canBeDefault = false;
    bool canEscalateToVoice = false;
};

struct PluginEntry {
    int32_t id;
    const wchar_t* name;
    const wchar_t* className;
    const wchar_t* type; ///< a PluginType
    const wchar_t* executable;
    PluginFlags flags;
    PluginObject object;
    const wchar_t* code = L"3"; ///< L"2" for services
};

inline PluginProperties propertiesOf(const PluginEntry& entry) {
    PluginProperties properties{};
    const auto copy = [](auto& field, std::wstring_view text) { text.copy(field, std::size(field) - 1); };
    properties.id = entry.id;
    copy(properties.name, entry.name);
    copy(properties.className, entry.className);
    copy(properties.type, entry.type);
    copy(properties.code, entry.code);
    copy(properties.executable, entry.executable);
    properties.initOnLoad = entry.flags.initOnLoad;
    properties.active = entry.flags.active;
    properties.canBeDefault = entry.flags.canBeDefault;
    properties.canEscalateToVoice = entry.flags.canEscalateToVoice;
    return properties;
}

/// How a library's exports read its table.
struct PluginLookup {
    /// The number of rows at the end of the table that `getPluginCount` leaves out. The loader skips them,
    /// but they can be asked for.
    int32_t uncountedRows = 0;
    /// An index without a row gets the first row's record instead of an empty one.
    bool otherIndexesGetFirst = false;
    /// Every class name gets the first row's object.
    bool ignoresClassName = false;

    using Table = std::span<const PluginEntry>;

    int32_t count(Table table) const { return static_cast<int32_t>(table.size()) - uncountedRows; }
    PluginProperties properties(Table table, int32_t index) const {
        if (index >= 0 && index < std::ssize(table)) return propertiesOf(table[index]);
        return otherIndexesGetFirst ? propertiesOf(table.front()) : PluginProperties{};
    }
    const PluginEntry* find(Table table, const wchar_t* className) const {
        for (const PluginEntry& entry : table)
            if (ignoresClassName || std::wstring_view(className) == entry.className) return &entry;
        return nullptr;
    }
};

/// The build defines TESSEL_MODULE_VERSION for the product's modules.
///
/// After the table come the members of `PluginLookup` that differ from their defaults:
/// `TESSEL_PLUGIN_LIBRARY(kPlugins, .otherIndexesGetFirst = true, .ignoresClassName = true)`.
#define TESSEL_PLUGIN_LIBRARY(entries, ...)                                                                  \
    PORTICO_FILE_VERSION(TESSEL_MODULE_VERSION);                                                             \
    extern "C" TESSEL_API const char* CVX_GetDllVersion() {                                                  \
        return TESSEL_MODULE_VERSION;                                                                        \
    }                                                                                                        \
    extern "C" TESSEL_API int32_t getPluginCount() {                                                         \
        return PluginLookup{__VA_ARGS__}.count(entries);                                                     \
    }                                                                                                        \
    extern "C" TESSEL_API PluginProperties getPluginProperties(int32_t index) {                              \
        return PluginLookup{__VA_ARGS__}.properties(entries, index);                                         \
    }                                                                                                        \
    extern "C" TESSEL_API int32_t getPlugin(const wchar_t* className, IPlugin** plugin) {                    \
        if (const PluginEntry* const entry = PluginLookup{__VA_ARGS__}.find(entries, className))             \
            *plugin = entry->object.get();                                                                   \
        return 0;                                                                                            \
    }

#define TESSEL_PLUGIN_RELEASE(entries)                                                                       \
    extern "C" TESSEL_API int32_t releasePlugin() {                                                          \
        for (const PluginEntry& entry : entries)                                                             \
            entry.object.release();                                                                          \
        return 0;                                                                                            \
    }
