#include "Api/Sessions/TesselUtils.h"

#include <algorithm>
#include <iterator>

bool TesselUtils::isPluginSupported(int32_t pluginId) {
    constexpr int32_t kSupported[] = {
        0,    // none
        1000, // Avaya one-X Communicator
        2200, // Skype
        2500, // iTunes
        3100, // Cisco Jabber
        3600, // Avaya Equinox
        4100, // BroadSoft UC-One (HTTP)
    };
    return std::ranges::find(kSupported, pluginId) != std::end(kSupported);
}
