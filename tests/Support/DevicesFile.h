#pragma once

#include <filesystem>
#include <string>
#include <vector>

/// Test helper: writes an installed-devices file, as Boost 1.59 did.
class DevicesFile {
public:
    struct Entry {
        std::string productId;
        std::string name;
        std::string assembly;
    };

    explicit DevicesFile(const std::vector<Entry>& devices,
                         const std::vector<std::string>& updatedProducts = {});

    std::string text() const;

    void write(const std::filesystem::path& path) const;

private:
    /// The first object of a class carries the class's description, every object a number of its own.
    std::string item(const std::string& itemClass, const std::string& objectClass, const std::string& classId,
                     const std::string& content, bool first);

    std::string m_devices, m_dfu;
    size_t m_deviceCount = 0, m_dfuCount = 0;
    int m_objects = 0;
};
