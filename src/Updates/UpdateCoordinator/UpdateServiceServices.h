#pragma once

#include "Utility/Processes/SystemUtils.h"

#include <functional>
#include <future>
#include <memory>
#include <string>

/// The bridge from an upgrade to whatever installs it. It keeps nothing between calls.
class UpdateServiceServices {
public:
    enum class SrvUpdateType : int32_t { Advertise = 0, Silent = 1 };
    using Handle = std::shared_ptr<Corvex::SystemUtils::SystemObject>;
    using Process = std::shared_ptr<Corvex::SystemUtils::Process>;

    /// `attempts` is the number of seconds for which `updateServiceExecute` looks for the bootstrapper. With
    /// 0 it looks once.
    UpdateServiceServices(SrvUpdateType type, unsigned attempts) : m_type(type), m_attempts(attempts) {}

    /// Starts the installer of a disk image that has this digest, on another thread. The result is 0 when it
    /// has started, and -1 otherwise.
    std::future<int> StartUpdate(const std::string& installer, const std::string& sha512) const;

    // The operations below are a second way, which leaves the upgrade to a bootstrapper outside the product.
    // This platform cannot open a process by its id, so here that bootstrapper is never found.

    /// Returns true and a handle that is signalled when the bootstrapper has ended. `exitCode` is written
    /// then, and must live that long.
    std::pair<bool, Handle> updateServiceExecute(const std::string& installer,
                                                 std::reference_wrapper<int> exitCode) const;
    /// Writes "user|mode|installer" into "MajorUpgrade.config". Returns whether that could be opened.
    bool informTesselUpdateService(const std::string& installer) const;
    /// The process whose id the bootstrapper has left in "BSPID", or null.
    static Process getProcessFromPIDFile();
    static Handle getWaitableHandle(Process process, std::reference_wrapper<int> exitCode);

private:
    SrvUpdateType m_type;
    unsigned m_attempts;
};
