#pragma once

#include "Platform/NetworkShares.h"
#include "Utility/Network/IShareMounter.h"

#include <functional>
#include <map>
#include <mutex>
#include <string>

class MacShareMounter : public IShareMounter {
public:
    explicit MacShareMounter(Platform::NetworkShares& shares) : m_shares(shares) {}

    void init() override {}
    void exit() override {}
    int32_t mount(std::string& share, const std::function<bool()>& giveUp = {}) override;
    int32_t unmount(const std::string& share) override;
    void adjustShareUrl(std::string& share) const override;

private:
    struct MountPoint {
        std::string path;
        int32_t count = 0;
    };

    Platform::NetworkShares& m_shares;
    /// The key is the share's text. What somebody else had mounted before is not in the cache and stays
    /// mounted.
    static std::map<std::string, MountPoint> cache;
    /// Also held while the system mounts and unmounts, so that nobody gets a folder that is on its way out.
    static std::mutex cacheMutex;
};
