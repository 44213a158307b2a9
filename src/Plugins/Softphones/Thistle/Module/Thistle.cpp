// What the library exports.
#include "Api/Sessions/PluginLibrary.h"
#include "Plugins/Softphones/Thistle/CThistle.h"

namespace {

using Jabber::CCorvexVXMEPlugin;
using Jabber::CThistlePlugin;

constexpr PluginFlags kFlags{.initOnLoad = true, .canBeDefault = true};

// clang-format off
constexpr PluginEntry kPlugins[] = {
    {CThistlePlugin::kId,    PluginName::CiscoJabber, L"CThistle",    PluginType::Softphone, PluginExecutable::CiscoJabber, kFlags, pluginObject<CThistlePlugin>},
    {CCorvexVXMEPlugin::kId, PluginName::CiscoVXME,   L"CCorvexVXME", PluginType::Softphone, PluginExecutable::CiscoVXME,   kFlags, pluginObject<CCorvexVXMEPlugin>},
};
// clang-format on

} // namespace

TESSEL_PLUGIN_LIBRARY(kPlugins, .uncountedRows = 1, .otherIndexesGetFirst = true)
TESSEL_PLUGIN_RELEASE(kPlugins)
