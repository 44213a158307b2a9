#pragma once

#include "Api/Sessions/PluginProperties.h"

#include <cstdint>

class ISessionManager;
class ISessionManagerInt;

/// One entry of a plug-in library. It belongs to its library: the host never deletes it.
class IPlugin {
public:
    /// Returns 0 on success. The plug-in keeps both pointers until `exit`.
    virtual int32_t init(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) = 0;
    virtual int32_t exit() = 0;
    virtual int32_t getPluginName(wchar_t* buffer, int32_t capacity) = 0;

protected:
    virtual ~IPlugin() = default;
};

/// What a plug-in library exports, by these names; `releasePlugin` may be missing.
/// The host calls `getPluginCount`, then for each index `getPluginProperties` and `getPlugin`, then `init`;
/// at the end `exit`, then `releasePlugin`, then it closes the library.
extern "C" {
using PluginCountFunction = int32_t();
using PluginPropertiesFunction = PluginProperties(int32_t index);
/// Leaves `*plugin` alone when it does not know the class.
using PluginFunction = int32_t(const wchar_t* className, IPlugin** plugin);
using PluginReleaseFunction = int32_t();
}
