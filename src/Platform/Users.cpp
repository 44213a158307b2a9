#include "Platform/Users.h"

#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <optional>
#include <system_error>
#include <vector>

namespace Platform {
namespace {

struct User {
    std::string name;
    std::string home;
    std::string comment;
};

/// Runs one of the reentrant look-ups, which need a buffer of a size that nobody knows before.
template <typename Entry, typename LookUp>
bool find(LookUp lookUp, std::vector<char>& buffer, Entry& entry) {
    for (size_t size = 4096;; size *= 2) {
        buffer.resize(size);
        Entry* found = nullptr;
        const int result = lookUp(&entry, buffer.data(), buffer.size(), &found);
        if (result != ERANGE) return result == 0 && found;
    }
}

std::optional<User> currentUser() {
    std::vector<char> buffer;
    passwd entry{};
    const auto lookUp = [](auto... arguments) { return getpwuid_r(getuid(), arguments...); };
    if (!find(lookUp, buffer, entry)) return {};
    return User{entry.pw_name, entry.pw_dir, entry.pw_gecos ? entry.pw_gecos : ""};
}

} // namespace

std::string userName() {
    return currentUser().value_or(User{}).name;
}

std::string fullUserName() {
    const std::string comment = currentUser().value_or(User{}).comment;
    return comment.substr(0, comment.find(',')); // the office and phone numbers follow the comma
}

std::filesystem::path homeFolder() {
    const char* home = std::getenv("HOME");
    return home && *home ? home : accountHomeFolder();
}

std::filesystem::path accountHomeFolder() {
    return currentUser().value_or(User{}).home;
}

bool isRootOrInGroup(const std::string& name) {
    if (getuid() == 0) return true;
    const std::string user = userName();
    std::vector<char> buffer;
    group entry{};
    const auto lookUp = [&](auto... arguments) { return getgrnam_r(name.c_str(), arguments...); };
    if (user.empty() || !find(lookUp, buffer, entry)) return false;
    for (char** member = entry.gr_mem; *member; ++member) {
        if (user == *member) return true;
    }
    return false;
}

std::filesystem::path configurationFolder() {
    const char* const chosen = std::getenv("XDG_CONFIG_HOME");
    return chosen && *chosen ? std::filesystem::path(chosen) : homeFolder() / ".config";
}

bool makePrivateFolder(const std::filesystem::path& folder) {
    mkdir(folder.c_str(), S_IRWXU);
    struct stat status {};
    return lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid() &&
           (status.st_mode & (S_IRWXG | S_IRWXO)) == 0;
}

std::filesystem::path meetingFolder() {
    const std::filesystem::path home = homeFolder();
    if (!home.is_absolute()) return {};
    std::string computer = "computer";
    std::ifstream("/etc/machine-id") >> computer; // several may share the home folder
    const std::filesystem::path folder = home / ".local/state/corvex" / computer;
    std::error_code error;
    std::filesystem::create_directories(folder.parent_path(), error);
    mkdir(folder.c_str(), S_IRWXU);
    return std::filesystem::is_directory(folder, error) ? folder : std::filesystem::path();
}

} // namespace Platform
