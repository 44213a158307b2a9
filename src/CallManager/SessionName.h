#pragma once

#include "Api/Sessions/ISession.h"

#include <optional>
#include <string>

namespace Corvex {

/// The plug-in name of a session; none for a null session and when it has 512 characters or more.
inline std::optional<std::wstring> pluginNameOf(ISession* session) {
    wchar_t name[512] = {};
    if (!session || session->getPluginName(name, 512) != SM_RESULT_SUCCESS) return std::nullopt;
    return name;
}

} // namespace Corvex
