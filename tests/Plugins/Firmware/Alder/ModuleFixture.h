#pragma once

#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/Usb/SimulatedBluetoothModule.h"

#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

constexpr PID_T kModuleId = 0x0106;

/// The module with the user's keys, on a bus of its own. It has the version 0x0123, and 0x9999 with an image,
/// as `moduleArchive` says. It is 047F:FFFF in DFU mode.
class PluggedModule {
public:
    PluggedModule();
    ~PluggedModule() { m_module->powerOff(); }

    /// The bus is locked while the expression runs.
    auto operator->() const {
        struct Locked {
            SimulatedBluetoothModule* operator->() const { return module; }
            std::unique_lock<std::recursive_mutex> held;
            SimulatedBluetoothModule* module;
        };
        return Locked{SimulatedUsbDevice::lock(), m_module.get()};
    }
    /// Copies, for comparing.
    SimulatedBluetoothModule::Keys keys() const { return (*this)->keys; }
    std::vector<uint8_t> flash() const { return (*this)->flash; }
    long count(const std::string& step) const;

    SimulatedUsbBus bus;

private:
    const std::shared_ptr<SimulatedBluetoothModule> m_module = std::make_shared<SimulatedBluetoothModule>();
};

SimulatedBluetoothModule::Keys userKeys();
std::string keyMap();
/// For both versions.
void installKeyMap(const std::string& text = keyMap());
/// The files with the keys of modules.
std::vector<std::filesystem::path> keyBackups();

/// Three blocks, and the one of length 0.
std::vector<uint8_t> moduleImage();
std::string moduleFirmware(uint16_t productId = kModuleId);
UpdateArchive moduleArchive();

/// Lets the program that the test plays find the real update modules.
void linkDevicePlugins();
