#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Firmware/BaseDFU.h"
#include "Api/Firmware/IHCISettings.h"
#include "Plugins/Firmware/Alder/BTSettingsUtils.h"
#include "Plugins/Firmware/Alder/KeyBackup.h"
#include "Protocols/UsbDfu/DfuEngine.h"
#include "Protocols/UsbDfu/DriverShield.h"

#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

/// Updates a USB Bluetooth module and keeps its settings across the update; it also reads and writes them.
/// One handler serves one update or one such request, for the module at the location of `devicePath`. Apart
/// from the device manager's callbacks, only one thread at a time uses it.
class Alder : public BaseDFU, public IHCISettings, public xj::DfuEngine, public AlderPrivate {
public:
    /// Loads the key map of the module's product and version. `fileName` may be null.
    Alder(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
          IDeviceManagerInternal*, const AdditionalFWParams*);

    /// Appends the settings to the key map's records. An update fails when there is no record at all. A
    /// recovery has no key map, and gets past that check only because its request's parameters are added
    /// here.
    void setRestoreState(const BTDeviceSettingParams* settings, unsigned long count, int) override;
    /// Keeps the components of one language and those without a language. That is the requested language, or
    /// else the module's, or else English. After an interrupted update the module's language is the one in
    /// the backup. While the module lacks its keys, no component counts as up to date.
    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                 const std::vector<BTDeviceSettingParams>& settings) override;

    /// Succeeds only when the keys have been written. Names that the key map lacks are passed over.
    DMResult setHCISettings(HCISetting* settings, const unsigned int& count) override;
    /// Leaves out the keys that cannot be read, and fails when none can.
    DMResult getHCISettings(HCISetting* settings, unsigned int& count) override;

    /// Returns 0 while no attempt runs.
    uint32_t getLocationID() override { return locationId(); }

    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override {}
    void onSystemResuming() override {}

protected:
    ~Alder() override;

    void DoUpdateThread() override;
    void stopThreads() override { replaceDevice(nullptr); }

    DfuResult performDetach() override;
    DfuResult performRestart() override;
    DfuResult performUpload(xj::DfuFirmware& firmware) override;
    DfuResult performDownload(const xj::DfuFirmware& firmware) override;

private:
    /// The text for the error report; null for success.
    using Failure = const wchar_t*;

    /// Opens the engine and runs `steps`, in up to three attempts. `announce` runs before each attempt. When
    /// all fail before a download has begun, the module is brought back to HID mode.
    Failure attempt(const std::function<Failure()>& steps, const std::function<void()>& announce = {});
    Failure updateOnce();
    bool getNewFirmware();
    bool isFirmwareForModule() const;
    void callbackFunc(const DfuNotification* notification);
    void report_error(Failure text);

    /// Fails when another device has taken the module's place.
    DfuResult findModule(DeviceInfo& info);
    /// Fails also when a module without a serial number tells another Bluetooth address than before.
    DfuResult enterHciMode(DeviceInfo& info);
    void leaveHciMode();
    bool readFromChip();
    KeyBackup backup() const { return {m_serialNumber.value_or(""), m_moduleLocation, m_address}; }
    bool readKeys();
    void writeKeys();

    /// Serves one settings request: runs `work` on the module in HCI mode, restarts it, and waits for its HID
    /// device. A module in DFU mode is only restarted. Returns true when `work` has succeeded and the device
    /// is back.
    bool visitModule(const char* step, Failure failure, const std::function<bool()>& work);
    bool updateKeys(std::span<const HCISetting> settings);
    std::wstring languageOfModule();

    void replaceDevice(OwnedDevice device);
    std::optional<int32_t> currentProductId();
    bool detectHIDDevice();

    const std::wstring m_firmwareFileName;
    const uint32_t m_moduleLocation;
    xj::DriverShield m_driverShield;
    xj::DfuFirmware m_firmware;
    BTSettingsUtils::Records m_psmap;
    OptionNameValueMap m_optionMap;

    /// The result of the first probe outside DFU mode, where the module shows its own ids. Until there is
    /// one, it holds the latest probe.
    std::optional<DeviceInfo> m_module;
    std::optional<std::string> m_serialNumber; ///< as the module tells it in HID mode
    std::string m_address;                     ///< of a module without one, once it was switched to HCI mode
    std::string m_image;                       ///< the digest of `m_firmware`
    bool m_isRefused = false;     ///< the firmware, or the device at the location, is another product's
    bool m_isStuck = false;       ///< the module stays busy, so that only unplugging it helps
    bool m_hasSwitched = false;   ///< the module was asked to leave HID mode
    bool m_hasKeys = false;       ///< `m_psmap` holds the values to restore
    bool m_hasDownloaded = false; ///< a download has begun, so the chip's keys are no longer the user's
    bool m_hasImage = false;      ///< the module has got the firmware, and lacks at most its keys
    bool m_mayWriteKeys = false;  ///< the next restart writes the backup to the chip
    bool m_hasWrittenKeys = false;
    bool m_hasTriedKeys = false; ///< the chip has answered for each key, though it may have refused some

    std::mutex m_deviceMutex;
    OwnedDevice m_currentDevice; ///< while the module is in HID mode
};
