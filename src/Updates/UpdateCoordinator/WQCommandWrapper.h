#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "Api/Devices/IDeviceManager.h"

#include <cstdint>
#include <memory>
#include <string>

class IConnectedDevice;
class IConnectedDeviceSettings;
class IDeviceSettingsExt;
class IHostCommand;
class OwnedDeviceDecorator;

/// Reads the versions of one second-generation product, which is attached itself or is the child of an
/// attached base or adapter. It keeps that device attached while it lives. Only one thread may use it at a
/// time, and never one that delivers device events, because every call waits for the device.
class WQCommandWrapper {
public:
    /// The components that `getBootloaderOrTuningVersion` knows.
    static constexpr uint8_t kBootloader = 2;
    static constexpr uint8_t kTuningPackage = 5;

    /// Returns null when the product is not found within 5 seconds, or cannot be opened.
    static std::unique_ptr<WQCommandWrapper> create(int productId);
    /// Throws std::invalid_argument where `create` gives null.
    explicit WQCommandWrapper(int productId);
    ~WQCommandWrapper();

    /// Returns an empty text when the version cannot be read. A child answers every kind with its USB
    /// version.
    std::string GetVersion(VersionType kind);
    /// Reads the version of the partition that holds the language. Fails, and leaves `version` alone, when no
    /// partition holds it.
    DMResult GetLangVersion(uint16_t languageId, unsigned int& version);
    /// Takes the partition's index, and overwrites it with the one that the device answers.
    DMResult getPartitionInfo(uint16_t& partition, uint16_t& languageId, uint16_t& version, uint16_t& fourth);
    DMResult getLanguage(uint16_t& languageId);
    /// Fails for a child.
    DMResult getBootloaderOrTuningVersion(uint16_t& version, uint8_t component);

private:
    bool Init(int productId);
    bool openChild(int productId);
    void Exit();

    std::unique_ptr<OwnedDeviceDecorator> m_device;
    // Only for a product that is attached itself.
    IHostCommand* m_command = nullptr;
    IDeviceSettingsExt* m_settings = nullptr;
    // Only for a child, which belongs to the attached device.
    IConnectedDevice* m_child = nullptr;
    std::unique_ptr<IConnectedDeviceSettings, IDisposableDeleter> m_childSettings;
};
