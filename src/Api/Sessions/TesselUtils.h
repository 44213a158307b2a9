#pragma once

#include <cstdint>

class TesselUtils {
public:
    /// Whether the softphone or media player with this plug-in id may be the user's default softphone here.
    static bool isPluginSupported(int32_t pluginId);
};
