#pragma once

#include "Api/Updates/ICloudValidation.h"
#include "Utility/Network/ILDAPProvider.h"

#include <string>
#include <vector>

class IConfigurationManager;

/// The rows of the cloud validation that need no request.
namespace Cloud {

struct LdapGroupUpdateResponsePayload;

namespace ValidationRows {

using Rows = std::vector<TestEnvironmentEntry>;

TestEnvironmentEntry row(const std::string& element, const std::string& result = {}, bool failed = false);
std::string quotes(const std::string& text);
/// Formats seconds since 1970 UTC as local time.
std::string getDateAndTime(int64_t seconds);

Rows general(IConfigurationManager& configuration);
Rows policies(IConfigurationManager& configuration);
Rows proxies(const std::string& url);
Rows ldapServers(const LDAPServersInformation& servers);
Rows ldapAttributes(const std::vector<std::wstring>& names, const LDAPAttributes& values);
/// Asks the directory.
TestEnvironmentEntry ldapGroup(ILDAPProvider& provider, const LdapGroupUpdateResponsePayload& group);

} // namespace ValidationRows
} // namespace Cloud
