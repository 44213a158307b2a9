#pragma once

#include "Api/Sessions/ISession.h"

#include <optional>
#include <string>

namespace Corvex {

/// Returns the plug-in name of a session, or nothing when the session is null or the name has 512 characters
/// or more.
inline std::optional<std::wstring> pluginNameOf(ISession* session) {
    wchar_t name[512] = {};
    if (!session || session->getPluginName(name, 512) != SM_RESULT_SUCCESS) return std::nullopt;
    return name;
}

} // namespace Corvex
