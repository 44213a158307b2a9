#include "tests/Support/DirectoryServer.h"

#include "Platform/Directory.h"
#include "Platform/Users.h"
#include "tests/Support/Eventually.h"

#include <csignal>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

/// Writes the server's configuration and its content. The user of this test is in the groups "Sales", "Süd"
/// and "Team, EMEA".
void prepare(const std::filesystem::path& folder) {
    const std::string place = folder.string();
    std::filesystem::create_directory(folder / "data");
    std::ofstream(folder / "slapd.conf") << R"(
include /etc/ldap/schema/core.schema
include /etc/ldap/schema/cosine.schema
include /etc/ldap/schema/inetorgperson.schema
modulepath /usr/lib/ldap
moduleload back_mdb
moduleload memberof
TLSCertificateFile )" << place << R"(/certificate
TLSCertificateKeyFile )" << place << R"(/key
database mdb
suffix dc=localhost
directory )" << place << R"(/data
)";
    std::ofstream(folder / "content") << R"(
dn: dc=localhost
objectClass: domain
dc: localhost

dn: uid=user,dc=localhost
objectClass: inetOrgPerson
uid: )" << Platform::userName() << R"(
cn: The User
sn: User
mail: user@localhost
departmentNumber: 12
l: Zürich
telephoneNumber: 1
telephoneNumber: 2
memberOf: cn=Sales,dc=localhost
memberOf: cn=Süd,dc=localhost
memberOf: cn=Team\, EMEA,dc=localhost

dn: uid=anna,dc=localhost
objectClass: inetOrgPerson
uid: anna
cn: Anna
sn: Anna
)";
}

bool run(const std::string& program, const std::vector<std::string>& arguments) {
    const auto process = Platform::ChildProcess::start(program, arguments);
    return process && process->wait() && process->exitCode() == 0;
}

bool answers() try {
    Platform::findUsers("ldap://localhost", "anna", [] { return true; });
    return true;
} catch (const std::runtime_error&) {
    return false;
}

void killAndDelete(Platform::ChildProcess* server) {
    if (!server) return;
    kill(server->pid(), SIGKILL);
    server->wait();
    delete server;
}

} // namespace

std::shared_ptr<Platform::ChildProcess> startDirectoryServer(const std::filesystem::path& folder) {
    prepare(folder);
    const std::string configuration = folder / "slapd.conf";
    if (!run("openssl",
             {"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes", "-batch",
              "-subj", "/CN=localhost", "-addext", "subjectAltName=IP:127.0.0.1", "-keyout", folder / "key",
              "-out", folder / "certificate"}) ||
        !run("/usr/sbin/slapadd", {"-f", configuration, "-l", folder / "content"}))
        return nullptr;
    const std::shared_ptr<Platform::ChildProcess> server(
        Platform::ChildProcess::start("/usr/sbin/slapd",
                                      {"-f", configuration, "-h", "ldap:/// ldaps:///", "-d", "0"})
            .release(),
        killAndDelete);
    return server && eventually(answers) ? server : nullptr;
}
