// What the library exports.
#include "Api/Sessions/PluginLibrary.h"
#include "Plugins/Softphones/Larkspur/CAvayaComm3.h"

namespace {

constexpr PluginFlags kFlags{.initOnLoad = true, .canBeDefault = true};

// clang-format off
constexpr PluginEntry kPlugins[] = {
    {3600, PluginName::Larkspur,         L"CLarkspurPlugin",         PluginType::Softphone, PluginExecutable::Larkspur,         kFlags, pluginObject<CLarkspurPlugin>},
    {4500, PluginName::AvayaIXWorkplace, L"CAvayaIXWorkspacePlugin", PluginType::Softphone, PluginExecutable::AvayaIXWorkPlace, kFlags, pluginObject<CAvayaIXWorkspacePlugin>},
};
// clang-format on

} // namespace

TESSEL_PLUGIN_LIBRARY(kPlugins)
TESSEL_PLUGIN_RELEASE(kPlugins)
