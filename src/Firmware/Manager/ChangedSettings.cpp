#include "Firmware/Manager/ChangedSettings.h"

#include "Api/Devices/ConnectedDeviceDecorator.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IAdvanceSettingsExt.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IWQCommandInternal.h"
#include "Api/Devices/IWQSettings.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr int kReadAttempts = 3;
constexpr auto kReadPause = 100ms;

/// A headset on a cable or behind a base.
struct Headset {
    OwnedDevice attached;               ///< the headset itself, or its base
    IConnectedDevice* behind = nullptr; ///< the headset behind the base, which owns it
};

std::vector<OwnedDevice> attachedDevices() {
    IDeviceManager* manager = nullptr;
    if (getDeviceManager(&manager) == DM_RESULT_SUCCESS)
        return DFUHelper::DFUDevice::detail::GetUsbDevices(manager);
    LOG_ERROR("Failed  to retrieve device manager.");
    return {};
}

uint32_t portOf(const DeviceDecorator& device) {
    return hidal_private_get_location_id(device.getDevicePath());
}

/// An update may change the product id, so that counts only without a serial number. The port is 0 behind a
/// base.
bool isOf(const FWUConfig& record, int productId, const std::wstring& serialNumber, uint32_t port) {
    if (!record.SerialNumber.empty()) return record.SerialNumber == serialNumber;
    return isOrMayBecome(record.getPID(), productId) && port == record.Port;
}

std::optional<Headset> headsetOf(const FWUConfig& record) {
    const int pid = record.getPID();
    LOG_DEBUG("Searching for device with PID: %d", pid);
    std::vector<OwnedDevice> devices = attachedDevices();
    // Of two with the same serial number, the one at the port of the update is meant.
    std::ranges::stable_partition(devices, [&](const OwnedDevice& device) {
        return portOf(DeviceDecorator(device.get())) == record.Port;
    });
    for (OwnedDevice& device : devices) {
        const DeviceDecorator shown(device.get());
        if (!isOf(record, device->getProductID(), shown.getSerialNumber(), portOf(shown))) continue;
        LOG_DEBUG("USB device found with pid: %d", pid);
        return Headset{std::move(device)};
    }
    LOG_DEBUG("USB device not found, checking BT connected devices with pid:%d", pid);
    for (OwnedDevice& device : devices)
        for (const BorrowedConnectedDevice& child : GetConnectedDevices(device.get()))
            if (isOf(record, child->getProductID(), ConnectedDeviceDecorator(child.get()).getSerialNumber(),
                     0))
                return Headset{std::move(device), child.get()};
    LOG_DEBUG("BT connected device not found with pid: %d", pid);
    return std::nullopt;
}

/// Returns the command of the device, which must be attached because the answers come as input reports.
IHostCommand* commandOf(IDevice& device) {
    if (!device.isAttached()) device.attach();
    return DeviceDecorator(&device).getHostCommand();
}

/// Calls `use` with the headset's settings, which are of another type behind a base. Returns whether that
/// succeeds.
template <typename Use>
bool withSettings(const Headset& headset, Use use) {
    if (headset.behind) {
        ConnectedDeviceDecorator parts(headset.behind);
        IConnectedDeviceSettings* const settings = parts.getDeviceSettings();
        return settings && use(*settings) == DM_RESULT_SUCCESS;
    }
    auto* const settings = interfaceOf<IAdvanceSettingsExt>(commandOf(*headset.attached));
    return settings && use(*settings) == DM_RESULT_SUCCESS;
}

bool readSecureConnection(const Headset& headset, bool& isOn) {
    const bool isRead =
        withSettings(headset, [&](auto& settings) { return settings.getBTSecureConnection(isOn); });
    if (!isRead)
        LOG_INFO("Failed to read Secure Connection setting.");
    else if (isOn)
        LOG_INFO("Secure Connection was set to ON, setting to OFF.");
    else
        LOG_INFO("Secure Connection was set to OFF, no further action.");
    return isRead;
}

bool setSecureConnection(const Headset& headset, bool isOn) {
    const bool isSet =
        withSettings(headset, [=](auto& settings) { return settings.setBTSecureConnection(isOn); });
    if (isSet)
        LOG_INFO(isOn ? "Secure Connection restored to value: 1" : "Secure Connection set to OFF.");
    else
        LOG_ERROR(isOn ? "Secure Connection failed to be restored."
                       : "Secure Connection failed to be set to OFF.");
    return isSet;
}

/// A setting that updates change in a base, and where the record keeps it. Both functions return whether they
/// succeed.
struct AudioSetting {
    int32_t FWUConfig::*kept;
    bool (*read)(IHostCommand*, int32_t&);
    bool (*write)(IHostCommand*, int32_t);
};

template <typename Interface, typename Value, DMResult (Interface::*get)(Value&) const,
          DMResult (Interface::*set)(Value)>
constexpr AudioSetting audioSetting(int32_t FWUConfig::*kept) {
    return {kept,
            [](IHostCommand* command, int32_t& value) {
                auto* const settings = interfaceOf<Interface>(command);
                Value present{};
                if (!settings || (settings->*get)(present) != DM_RESULT_SUCCESS) return false;
                value = present;
                return true;
            },
            [](IHostCommand* command, int32_t value) {
                auto* const settings = interfaceOf<Interface>(command);
                return settings && (settings->*set)(static_cast<Value>(value)) == DM_RESULT_SUCCESS;
            }};
}

// clang-format off
constexpr AudioSetting kAudioSettings[] = {
    audioSetting<IAdvanceSettings, bool,           &IAdvanceSettings::getAudioSensing,   &IAdvanceSettings::setAudioSensing>(&FWUConfig::AudioSensing),
    audioSetting<IDeviceSettings,  AudioBandwidth, &IDeviceSettings::getVOIPBandwidth,   &IDeviceSettings::setVOIPBandwidth>(&FWUConfig::VoipBandwidth),
    audioSetting<IDeviceSettings,  AudioBandwidth, &IDeviceSettings::getMobileBandwidth, &IDeviceSettings::setMobileBandwidth>(&FWUConfig::MobileBandwidth),
    audioSetting<IDeviceSettings,  AudioBandwidth, &IDeviceSettings::getPSTNBandwidth,   &IDeviceSettings::setPSTNBandwidth>(&FWUConfig::PstnBandwidth),
};
// clang-format on

/// Returns the settings that are changed for the updates of this product, or only for its tuning.
std::span<const AudioSetting> changedAudioOf(PID_T pid) {
    const std::span all(kAudioSettings);
    if (isIn(ProductSet::kNarrowBandMarivo, pid)) return all;
    return isIn(ProductSet::kTuningDfu, pid) ? all.first(2) : all.first(0);
}

/// Returns kNothingOwed when the base refuses every attempt.
int32_t readAudio(IHostCommand* base, const AudioSetting& setting) {
    int32_t value = FWUConfig::kNothingOwed;
    for (int attempt = 1; !setting.read(base, value) && attempt < kReadAttempts; ++attempt)
        Platform::sleepFor(kReadPause);
    return value;
}

bool owesAudio(const FWUConfig& config) {
    return std::ranges::any_of(kAudioSettings, [&](const AudioSetting& setting) {
        return config.*setting.kept != FWUConfig::kNothingOwed;
    });
}

/// Leaves in `config` what the base does not take.
bool writeBackAudio(IDevice& base, FWUConfig& config) {
    for (const AudioSetting& setting : kAudioSettings)
        if (int32_t& kept = config.*setting.kept;
            kept != FWUConfig::kNothingOwed && setting.write(commandOf(base), kept))
            kept = FWUConfig::kNothingOwed;
    return !owesAudio(config);
}

/// Lets the base take every headset. Returns false for a device that knows no such lock.
bool unlock(IDevice& base) {
    auto* const command = interfaceOf<IWQCommandInternal>(commandOf(base));
    return command && command->getWQSettings()->setSingleRemoteLock(false) == DM_RESULT_SUCCESS;
}

/// Names a base by its serial number, or else by its port.
std::wstring nameOf(IDevice& base) {
    const DeviceDecorator shown(&base);
    const std::wstring serialNumber = shown.getSerialNumber();
    return serialNumber.empty() ? std::to_wstring(portOf(shown)) : serialNumber;
}

/// Returns false when the base that the record names is away or does not answer.
bool unlockBase(const RecoveryStore::Record& record) {
    const std::wstring name = RecoveryStore::read(record).LockedBase;
    if (name.empty()) return true;
    for (const OwnedDevice& device : attachedDevices()) {
        if (nameOf(*device) != name) continue;
        if (!unlock(*device)) return false;
        RecoveryStore::change(record, [](FWUConfig& config) { config.LockedBase.clear(); });
        return true;
    }
    return false;
}

} // namespace

RecoveryStore::Record ChangedSettings::noteAudio(PID_T pid) {
    return xcptnet(RecoveryStore::Record(), [&] {
        const std::span<const AudioSetting> changed = changedAudioOf(pid);
        if (changed.empty()) return RecoveryStore::Record();
        const RecoveryStore::Record record = RecoveryStore::begin(pid);
        if (record.empty()) return record;
        const std::optional<Headset> base = headsetOf(RecoveryStore::read(record));
        if (!base) return record;
        // What is noted already stays, because a cut update has left other values in the base.
        RecoveryStore::change(record, [&](FWUConfig& config) {
            for (const AudioSetting& setting : changed)
                if (int32_t& kept = config.*setting.kept; kept == FWUConfig::kNothingOwed)
                    kept = readAudio(commandOf(*base->attached), setting);
        });
        return record;
    });
}

void ChangedSettings::prepare(const RecoveryStore::Record& record) {
    void_xcptnet([&] {
        const std::optional<Headset> headset = headsetOf(RecoveryStore::read(record));
        if (!headset) return;
        bool isOn = false;
        const bool isRead = readSecureConnection(*headset, isOn);
        const bool isLocked = headset->behind && unlock(*headset->attached);
        RecoveryStore::change(record, [&](FWUConfig& config) {
            if (isRead && isOn) config.SecureConnection = true;
            if (isLocked) config.LockedBase = nameOf(*headset->attached);
        });
        if (isRead && isOn) setSecureConnection(*headset, false);
    });
}

bool ChangedSettings::writeBack(const RecoveryStore::Record& record) {
    return xcptnet(false, [&] {
        const bool isUnlocked = unlockBase(record);
        FWUConfig config = RecoveryStore::read(record);
        if (!config.SecureConnection && !owesAudio(config)) return isUnlocked;
        const std::optional<Headset> headset = headsetOf(config);
        if (!headset) return false;
        const bool isSecure = !config.SecureConnection || setSecureConnection(*headset, true);
        if (isSecure) config.SecureConnection = false;
        const bool hasItsAudio = writeBackAudio(*headset->attached, config);
        config.StillWorks = true;
        RecoveryStore::change(record, [&](FWUConfig& kept) { kept = config; });
        return isUnlocked && isSecure && hasItsAudio;
    });
}

void ChangedSettings::writeBackAll() {
    void_xcptnet([] {
        for (const OwnedDevice& device : attachedDevices())
            RecoveryStore::noteWorking(RecoveryStore::recordOf(static_cast<PID_T>(device->getProductID()),
                                                               portOf(DeviceDecorator(device.get()))));
    });
    for (const RecoveryStore::Record& record : RecoveryStore::recordsOfChanges())
        if (RecoveryStore::read(record).SerialNumber.empty())
            void_xcptnet([&] { unlockBase(record); });
        else
            writeBack(record);
}
