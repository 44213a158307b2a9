#pragma once

#include <filesystem>

/// Test helper: gives the test's program an empty home folder with a temporary and a runtime folder in it,
/// and removes it at the end. One at a time; create it before threads.
class TemporaryHome {
public:
    TemporaryHome();
    ~TemporaryHome();
    TemporaryHome(const TemporaryHome&) = delete;
    TemporaryHome& operator=(const TemporaryHome&) = delete;

    const std::filesystem::path& path() const { return m_path; }

private:
    std::filesystem::path m_path;
};
