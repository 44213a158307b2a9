#pragma once

#include <cstdint>
#include <string>

/// How a plug-in library describes one of its entries. Crosses the library's border by value: the layout is
/// fixed. All texts are terminated.
struct PluginProperties {
    int32_t id;
    wchar_t name[64];       ///< display name
    wchar_t className[64];  ///< what `getPlugin` takes
    wchar_t type[32];       ///< a PluginType
    wchar_t code[32];       ///< kept, not interpreted
    wchar_t executable[64]; ///< the program served, a PluginExecutable
    /// Each of these four flags is 0 or 1. With `initOnLoad` the loader initialises the entry.
    uint8_t initOnLoad;
    uint8_t active;       ///< counts as active from its initialisation on
    uint8_t canBeDefault; ///< may be the default softphone
    uint8_t canEscalateToVoice;
};
static_assert(sizeof(PluginProperties) == 1032);

/// The session manager's description of a loaded plug-in. Longer texts are cut; all are terminated.
struct PluginMetadata {
    char fileVersion[24] = {};
    wchar_t libraryPath[254] = {};
    char type[24] = {}; ///< "softphone", "media" or "service"
    int32_t state = 0;  ///< ePluginState
    bool inCall = false;
    bool loaded = false;
    bool active = false;
    std::wstring softphoneVersion; ///< empty until the softphone's process was seen
    bool canBeDefault = false;
    bool canEscalateToVoice = false;
    int32_t pluginId = 0;
};
