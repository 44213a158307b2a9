// What the library exports.
#include "CallManager/Sessions/PluginLibrary.h"
#include "Plugins/Foxglove/CPluginInterface.h"

namespace {

constexpr PluginEntry kPlugins[] = {
    {2700, L"Rest", L"Rest", PluginType::Service, L"", {.initOnLoad = true, .canBeDefault = true},
     pluginObject<CPluginInterface>, L"2"},
};

} // namespace

TESSEL_PLUGIN_LIBRARY(kPlugins)
TESSEL_PLUGIN_RELEASE(kPlugins)

TESSEL_PLUGIN_EXPORT int32_t getConfigSafeServerHost(IConfigSafeServerHost** host) {
    *host = Singleton<CPluginInterface>::GetInstance();
    return 0;
}
