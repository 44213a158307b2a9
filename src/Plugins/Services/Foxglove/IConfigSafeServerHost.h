#pragma once

#include <cstdint>

enum Protocol : int32_t { HTTP = 0, HTTPS = 1 };

enum CSResult : int32_t {
    CS_RESULT_SUCCESS = 0,
    CS_RESULT_NOT_STARTED = 1,
    CS_RESULT_INVALID_ARGUMENT = 2,
    CS_RESULT_NOT_STOPPED = 3,
};

/// Where the web service listens. Other programs that load the plug-in reach it through
/// `getConfigSafeServerHost`.
class IConfigSafeServerHost {
public:
    /// Starts, or restarts, the server of that protocol. The address is a numeric one.
    virtual CSResult setSettings(const wchar_t* path, const wchar_t* address, const wchar_t* port,
                                 Protocol protocol) = 0;
    /// The sizes count characters and include the terminator.
    virtual CSResult getSettings(wchar_t* path, wchar_t* address, wchar_t* port, int32_t pathSize,
                                 int32_t addressSize, int32_t portSize, Protocol protocol) const = 0;

protected:
    virtual ~IConfigSafeServerHost() = default;
};
