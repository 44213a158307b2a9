#pragma once

#include <filesystem>

/// Test helper: gives the test's program an empty home folder with a temporary and a runtime folder in it,
/// and removes it at the end. One at a time; create it before threads.
class TemporaryHome {
public:
    /// The desktop role replaces the machine's one FIFO in /tmp, and would cut off a copy that really runs.
    /// With `Own` nobody else sees the test's /tmp, where the system allows that.
    enum class Tmp { Shared, Own };

    explicit TemporaryHome(Tmp tmp);
    TemporaryHome() : TemporaryHome(Tmp::Shared) {}
    ~TemporaryHome();
    TemporaryHome(const TemporaryHome&) = delete;
    TemporaryHome& operator=(const TemporaryHome&) = delete;

    const std::filesystem::path& path() const { return m_path; }

private:
    std::filesystem::path m_path;
};
