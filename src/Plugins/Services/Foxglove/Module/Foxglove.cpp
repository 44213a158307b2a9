// What the library exports.
#include "Api/Sessions/PluginLibrary.h"
#include "Plugins/Services/Foxglove/CPluginInterface.h"

namespace {

constexpr PluginFlags kFlags{.initOnLoad = true, .canBeDefault = true};

// clang-format off
constexpr PluginEntry kPlugins[] = {
    {PluginId::Rest, PluginName::Rest, L"Rest", PluginType::Service, L"", kFlags, pluginObject<CPluginInterface>, L"2"},
};
// clang-format on

} // namespace

TESSEL_PLUGIN_LIBRARY(kPlugins)
TESSEL_PLUGIN_RELEASE(kPlugins)

extern "C" TESSEL_API int32_t getConfigSafeServerHost(IConfigSafeServerHost** host) {
    *host = &plugin();
    return 0;
}
