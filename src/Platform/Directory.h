#pragma once

#include <functional>
#include <map>
#include <string>
#include <strings.h>
#include <vector>

namespace Platform {

struct IgnoresCase {
    bool operator()(const std::string& one, const std::string& other) const {
        return strcasecmp(one.c_str(), other.c_str()) < 0;
    }
};
/// The attributes of one entry, all UTF-8. "distinguishedName" is always there.
using DirectoryRecord = std::map<std::string, std::vector<std::string>, IgnoresCase>;
using DirectoryRecords = std::vector<DirectoryRecord>;

/// Looks up the users whose login or full name is `name`, on the LDAP server at `url` ("ldap://host:port",
/// "ldaps://…" with a checked certificate) or, when that is empty, on the servers of ldap.conf.
///
/// Blocks until the server has answered or `isWanted`, which it asks several times a second, says no.
/// `isWanted` is not asked while the connection is being made, which is limited to 4 seconds. Throws
/// std::runtime_error when the server cannot be reached or refuses.
DirectoryRecords findUsers(const std::string& url, const std::string& name,
                           const std::function<bool()>& isWanted);

} // namespace Platform
