#include "Utility/Network/MacShareMounter.h"

#include "Base/Trace.h"
#include "Base/UriTools.h"
#include "Portico/Clock.h"
#include "Utility/Installation/PathUtils.h"

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

std::map<std::string, MacShareMounter::MountPoint> MacShareMounter::cache;
std::mutex MacShareMounter::cacheMutex;

namespace {

std::string forLog(const std::string& share) {
    return Corvex::UriTools::HideUserInfo(share, "***@");
}

/// Returns the percent-escaped address, or nothing when the text has characters outside ASCII.
std::optional<std::string> UrlForPath(const std::string& share) {
    const auto isAscii = [](char character) { return static_cast<unsigned char>(character) < 128; };
    if (!std::ranges::all_of(share, isAscii)) return {};
    return Corvex::PathUtils::getShortPath(share);
}

constexpr std::chrono::milliseconds kPause{50};

/// Takes the mutex, which another mount may hold for as long as its server is silent. The lock is not held
/// when `giveUp` has ended the wait.
std::unique_lock<std::mutex> lockUnless(const std::function<bool()>& giveUp, std::mutex& mutex) {
    std::unique_lock lock(mutex, std::try_to_lock);
    while (!lock && !(giveUp && giveUp())) {
        Platform::sleepFor(kPause);
        lock.try_lock();
    }
    return lock;
}

/// A fresh mount shows its files a little later. That takes more than a second when the same share was just
/// unmounted.
void waitForFiles(const std::string& folder) {
    constexpr std::chrono::seconds kLongestWait{5};
    const Platform::TimePoint deadline = Platform::now() + kLongestWait;
    for (std::error_code error; Platform::now() < deadline; Platform::sleepFor(kPause)) {
        const std::filesystem::directory_iterator files(folder, error);
        if (error != std::errc::io_error && error != std::errc::no_such_file_or_directory) return;
    }
}

} // namespace

int32_t MacShareMounter::mount(std::string& share, const std::function<bool()>& giveUp) {
    FUNCLOG;
    const std::unique_lock lock = lockUnless(giveUp, cacheMutex);
    if (!lock) return -1;
    LOG_DEBUG("mount url: " + forLog(share));
    if (const auto known = cache.find(share); known != cache.end()) {
        ++known->second.count;
        share = known->second.path;
        return 0;
    }

    const std::optional<std::string> url = UrlForPath(share);
    std::string folder;
    const int code = url ? m_shares.mount(*url, folder, giveUp) : EINVAL;
    if (code == 0) {
        waitForFiles(folder);
        cache[share] = {folder, 1};
        share = folder;
        return 0;
    }
    LOG_ERROR("mount error code: %d", code);
    if (code != Platform::NetworkShares::kAlreadyMounted) return -1;
    folder = m_shares.mountedFolder(*url);
    if (folder.empty()) {
        LOG_ERROR("find mounted path error: the share has no local folder");
        return -1;
    }
    waitForFiles(folder);
    share = folder;
    return 0;
}

int32_t MacShareMounter::unmount(const std::string& share) {
    FUNCLOG;
    const std::lock_guard lock(cacheMutex);
    LOG_DEBUG("unmount url: " + forLog(share));
    const auto known = cache.find(share);
    if (known == cache.end() || --known->second.count > 0) return 0;
    const std::string folder = known->second.path;
    cache.erase(known);
    const int result = m_shares.unmount(folder);
    if (result != 0) LOG_ERROR("unmount error: %d", result);
    return result;
}

void MacShareMounter::adjustShareUrl(std::string& share) const {
    FUNCLOG;
    boost::replace_all(share, "\\\\", "smb://");
    boost::replace_all(share, "\\", "/");
}

IShareMounter* createShareMounter() {
    FUNCLOG;
    return new MacShareMounter(Platform::NetworkShares::ofTheDesktop());
}
