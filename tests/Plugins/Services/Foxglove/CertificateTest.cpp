#include "Plugins/Services/Foxglove/Certificate.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace fs = std::filesystem;

namespace {

void write(const fs::path& file, const std::string& text) {
    fs::create_directories(file.parent_path());
    std::ofstream(file) << text;
}

TEST(Certificate, OneThatCannotBeUsedIsNotInTheWay) {
    const TemporaryHome home;
    const fs::path bundle = home.path() / "Corvex Atrium";
    const Corvex::InstalledProgram program{bundle};
    const fs::path installed = bundle / "Contents/Frameworks/Tesselkit.framework/Resources/cvxlocalcert.pem";
    const fs::path own = home.path() / "Library/Application Support/Corvex/Corvex Atrium/cvxlocalcert.pem";

    const std::string first = findOrMakeCertificate();
    EXPECT_EQ(Corvex::readStoredFile(own), first);
    EXPECT_EQ(findOrMakeCertificate(), first);
    fs::remove(own);
    const std::string second = findOrMakeCertificate();
    const size_t certificate = first.find("-----BEGIN CERTIFICATE");
    const std::string withForeignKey = second.substr(0, certificate) + first.substr(certificate);
    for (const std::string& damaged : {std::string(), first.substr(0, certificate + 99), withForeignKey}) {
        write(own, damaged);
        const std::string made = findOrMakeCertificate();
        EXPECT_EQ(Corvex::readStoredFile(own), made);
        EXPECT_EQ(findOrMakeCertificate(), made);
        EXPECT_EQ(fs::status(own).permissions(), fs::perms(0600));

        write(installed, damaged);
        EXPECT_EQ(findOrMakeCertificate(), made);
        EXPECT_EQ(Corvex::readStoredFile(installed), damaged);
    }
    write(installed, first);
    EXPECT_EQ(findOrMakeCertificate(), first);

    fs::remove(installed);
    fs::remove(own);
    fs::create_directories(own / "nothing can be saved here");
    EXPECT_NE(findOrMakeCertificate(), "");
}

} // namespace
