// What the library exports.
#include "Api/Sessions/PluginLibrary.h"
#include "Plugins/Services/Meadowsong/CSoundScapePlugin.h"

namespace {

// clang-format off
constexpr PluginEntry kPlugins[] = {
    {PluginId::SoundScape, PluginName::SoundScape, L"", PluginType::Service, L"", {.initOnLoad = true},
     pluginObject<Meadowsong::CSoundScapePlugin>, L"2"},
};
// clang-format on

} // namespace

TESSEL_PLUGIN_LIBRARY(kPlugins, .otherIndexesGetFirst = true, .ignoresClassName = true)
TESSEL_PLUGIN_RELEASE(kPlugins)
