#pragma once

#include <functional>
#include <string>

namespace Platform {

/// Network shares in the user's own name. Operations block as long as the server takes.
class NetworkShares {
public:
    static constexpr int kAlreadyMounted = 17;

    /// Returns the shares of the desktop's virtual file system. They may be used from any thread.
    static NetworkShares& ofTheDesktop();
    virtual ~NetworkShares() = default;

    /// Mounts what the address names, stores its local folder and returns 0. On failure it returns an error
    /// code, such as kAlreadyMounted. The address may carry "user:password@"; without that it tries the
    /// user's stored credentials, and then guest access.
    ///
    /// `giveUp` may be empty. It is asked several times a second, and true ends the wait as a failure.
    virtual int mount(const std::string& url, std::string& folder, const std::function<bool()>& giveUp) = 0;
    /// Returns the local folder of what is mounted from this address, or an empty text when there is none.
    virtual std::string mountedFolder(const std::string& url) = 0;
    /// Returns 0 on success, and -1 when the share stays mounted.
    virtual int unmount(const std::string& folder) = 0;
};

} // namespace Platform
