// What the library exports.
#include "Api/Sessions/PluginLibrary.h"
#include "Plugins/Softphones/Zoom/CCorvexZoom.h"

namespace {

using Zoom::CCorvexZoom;

constexpr PluginFlags kFlags{.initOnLoad = true, .canBeDefault = true, .canEscalateToVoice = true};

// clang-format off
constexpr PluginEntry kPlugins[] = {
    {CCorvexZoom::kId, PluginName::Zoom, L"", PluginType::Softphone, PluginExecutable::Zoom, kFlags, pluginObject<CCorvexZoom>},
};
// clang-format on

} // namespace

TESSEL_PLUGIN_LIBRARY(kPlugins, .otherIndexesGetFirst = true, .ignoresClassName = true)
TESSEL_PLUGIN_RELEASE(kPlugins)
