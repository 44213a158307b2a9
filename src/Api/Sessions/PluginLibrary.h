#pragma once

#include "Api/Sessions/IPlugin.h"
#include "Api/Sessions/Singleton.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Portico/Export.h"
#include "Portico/FileInfo.h"

#include <cstdint>
#include <iterator>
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

/// The version of every module of the product.
#define TESSEL_MODULE_VERSION "3.25.53799.37131"

#define TESSEL_PLUGIN_LIBRARY(entries)                                                                       \
    PORTICO_FILE_VERSION(TESSEL_MODULE_VERSION);                                                             \
    extern "C" TESSEL_API const char* CVX_GetDllVersion() {                                                  \
        return TESSEL_MODULE_VERSION;                                                                        \
    }                                                                                                        \
    extern "C" TESSEL_API int32_t getPluginCount() {                                                         \
        return std::size(entries);                                                                           \
    }                                                                                                        \
    extern "C" TESSEL_API PluginProperties getPluginProperties(int32_t index) {                              \
        return index >= 0 && index < getPluginCount() ? propertiesOf((entries)[index]) : PluginProperties{}; \
    }                                                                                                        \
    extern "C" TESSEL_API int32_t getPlugin(const wchar_t* className, IPlugin** plugin) {                    \
        for (const PluginEntry& entry : entries)                                                             \
            if (std::wstring_view(className) == entry.className) *plugin = entry.object.get();               \
        return 0;                                                                                            \
    }

#define TESSEL_PLUGIN_RELEASE(entries)                                                                       \
    extern "C" TESSEL_API int32_t releasePlugin() {                                                          \
        for (const PluginEntry& entry : entries)                                                             \
            entry.object.release();                                                                          \
        return 0;                                                                                            \
    }
