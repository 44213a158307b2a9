#pragma once

#include "Base/JsonDeSerializer.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/TemporaryHome.h"

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

/// Test helper: the program installed in a folder of its user, without configuration files yet.
class InstalledConfiguration {
public:
    InstalledConfiguration() {
        std::filesystem::create_directories(defaultFile.parent_path());
        write(m_bundle / "Contents/Info.txt", "CFBundleName=Corvex Atrium\n");
    }

    static void write(const std::filesystem::path& file, const std::string& text) {
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << text;
    }
    static std::string read(const std::filesystem::path& file) {
        std::ostringstream text;
        text << std::ifstream(file).rdbuf();
        return text.str();
    }

private:
    const TemporaryHome m_home{TemporaryHome::Tmp::Own};
    const std::filesystem::path m_bundle = m_home.path() / "Müller/Corvex Atrium";
    const Corvex::InstalledProgram m_program{m_bundle};

public:
    const std::filesystem::path defaultFile =
        m_bundle / "Contents/Frameworks/Tesselkit.framework/Resources/Tessel.config";
    const std::filesystem::path userFile =
        m_home.path() / "Library/Application Support/Corvex/Corvex Atrium/Corvex/TesselUser.config";
};
