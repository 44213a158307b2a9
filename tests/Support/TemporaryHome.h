#pragma once

#include <filesystem>
#include <stdexcept>
#include <stdlib.h>

/// Test helper: gives the test's program an empty home folder with a "tmp" in it, and removes it at the end.
/// One at a time; create it before threads.
class TemporaryHome {
public:
    TemporaryHome() {
        char folder[] = "/tmp/home-XXXXXX";
        if (!mkdtemp(folder)) throw std::runtime_error("no temporary folder");
        m_path = folder;
        std::filesystem::create_directory(m_path / "tmp");
        setenv("HOME", folder, true);
        setenv("TMPDIR", (m_path / "tmp").c_str(), true);
        unsetenv("XDG_CONFIG_HOME");
    }
    ~TemporaryHome() {
        std::error_code ignored;
        std::filesystem::remove_all(m_path, ignored);
    }
    TemporaryHome(const TemporaryHome&) = delete;
    TemporaryHome& operator=(const TemporaryHome&) = delete;

    const std::filesystem::path& path() const { return m_path; }

private:
    std::filesystem::path m_path;
};
