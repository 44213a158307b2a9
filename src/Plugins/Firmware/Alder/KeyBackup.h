#pragma once

#include "Plugins/Firmware/Alder/BTSettingsUtils.h"

#include <cstdint>
#include <filesystem>
#include <string>

/// The file that holds one module's keys until they are written to it. Failures are logged.
class KeyBackup {
public:
    /// The serial number finds the module's file, or else the Bluetooth address. While the module tells
    /// neither, the port finds the file that is the only copy of its keys.
    KeyBackup(const std::string& serialNumber, uint32_t locationId, const std::string& address = {});

    bool save(const BTSettingsUtils::Records& keys) const;
    /// A failure leaves `keys` as they were.
    bool load(BTSettingsUtils::Records& keys) const;
    void remove() const;

    /// Notes, until `remove`, that a download resets the module's keys, so that the file is their only copy.
    /// `image` names the firmware that the module has got since. It is empty until the download is complete.
    bool markAsOnlyCopy(const std::string& image) const;
    bool isOnlyCopy() const { return m_isOnlyCopy; }
    const std::string& image() const { return m_image; }

private:
    std::filesystem::path m_keysFile;
    std::filesystem::path m_noteFile;
    std::string m_serialNumber;
    std::string m_address;
    std::string m_port;
    bool m_isOnlyCopy = false;
    std::string m_image;
};
