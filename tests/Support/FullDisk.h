#pragma once

#include <filesystem>

/// Test helper, where TemporaryHome has its own /tmp: while it lives, another disk without any room hides
/// this folder.
class FullDisk {
public:
    explicit FullDisk(std::filesystem::path folder);
    ~FullDisk();
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    const std::filesystem::path m_folder;
};
