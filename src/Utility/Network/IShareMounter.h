#pragma once

#include <cstdint>
#include <functional>
#include <string>

/// Makes the files of a network share readable under a local folder. Mounts are shared by all mounters of the
/// process and counted: each `mount` needs its `unmount`. May be used from any thread; a slow server holds up
/// all of them.
class IShareMounter {
public:
    virtual void init() = 0;
    virtual void exit() = 0;
    /// Replaces `share` by the local folder and returns 0. On failure it leaves `share` as it was and returns
    /// -1. `giveUp` may be empty. It is asked several times a second while a server is awaited, and true ends
    /// the wait as a failure.
    virtual int32_t mount(std::string& share, const std::function<bool()>& giveUp = {}) = 0;
    /// Takes the share's text as it was given to `mount`. Returns 0 on success or when there is nothing to
    /// unmount, and -1 when the share stays mounted.
    virtual int32_t unmount(const std::string& share) = 0;
    /// Turns \\server\share into the form that `mount` takes, smb://server/share.
    virtual void adjustShareUrl(std::string& share) const = 0;
    virtual ~IShareMounter() = default;
};

/// The caller owns the new mounter.
IShareMounter* createShareMounter();
