// What the library exports.
#include "Api/Sessions/PluginLibrary.h"
#include "Plugins/Softphones/Rowan/CvxOneXPlugin.h"

namespace {

using OneX::CvxOneXPlugin;

// clang-format off
constexpr PluginEntry kPlugins[] = {
    {CvxOneXPlugin::kId, PluginName::AvayaOneXCommunicator, L"", PluginType::Softphone,
     PluginExecutable::AvayaOneXCommunicator, {.initOnLoad = true, .canBeDefault = true}, pluginObject<CvxOneXPlugin>},
};
// clang-format on

/// The library has no `releasePlugin`: its object goes when it is unloaded.
[[gnu::destructor]] void finalizer() {
    Singleton<CvxOneXPlugin>::ReleaseInstance();
}

} // namespace

TESSEL_PLUGIN_LIBRARY(kPlugins, .otherIndexesGetFirst = true, .ignoresClassName = true)
