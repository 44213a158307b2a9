#pragma once

#include "Api/Devices/IDeviceCallback.h"
#include "Api/Firmware/ChosenDevice.h"
#include "Plugins/Firmware/Birch/UpdatePipe.h"
#include "Plugins/Firmware/Common/ByCable/TiHandler.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Updates a device with a TI chip: it writes the image over the HID pipe, restarts the device, and compares
/// the version that it then reports with the component's. A component of the kind "setid" writes its version
/// text into the device as the set id instead.
class Birch : public TiHandler, public IDeviceCallback {
public:
    /// The device manager is not owned; `params` is copied.
    Birch(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
          IDeviceManagerInternal*, const AdditionalFWParams* params);

    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                 const std::vector<BTDeviceSettingParams>& settings) override;
    void onDataReceived(const ReportDataEventArgs& report) override { m_pipe.onDataReceived(report); }

    // An update calls none of `verify_firmware`, `save_settings` and `restore_settings`.
    /// Reads the image back from a device that is in update mode.
    bool verify_firmware();
    /// These save the device's settings in the file of `SequinSettings`, and restore them from it.
    bool save_settings();
    bool restore_settings();

private:
    void update() override;
    void updateSetId();
    /// Returns the reason of a failure, or null.
    const wchar_t* updateFirmware();

    bool process_firmware_file();
    bool verify_image_header() const;
    bool attach_device(const std::wstring& path);
    void detach_device() override;
    bool IsValidDevice() const;
    bool wait_and_attach_to_device();
    bool find_and_attach_to_expected_device();
    /// Whether the device has the new version. One that tells none now passes, unless it did before the
    /// update.
    bool checkComponentVersion(IDevice& device, bool toldVersion) const;
    /// Asks the attached device for the version of the component, a few times if need be. Returns nothing
    /// when it does not tell, or when there is no version for the component's kind.
    std::optional<long> askVersion(IDevice& device) const;
    DMResult PerformSetIDUpdate();
    bool isKind(std::wstring_view kind) const { return kind == m_component.kind; }

    const AdditionalFWParams m_component;
    Bytes m_image;
    UpdatePipe m_pipe;
    ChosenDevice m_chosen;
    std::wstring m_returnedPath; ///< after its restart
};
