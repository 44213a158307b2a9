#pragma once

#include "Api/Devices/IDeviceCallback.h"
#include "Api/Firmware/BaseDFU.h"
#include "Api/Firmware/ChosenDevice.h"
#include "Base/ManualResetEvent.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

/// Updates a device with a CSR chip through the chip maker's library "CsrHidDfu.so", which is not shipped. It
/// switches the device into its driverless DFU mode, has the library download the file, lets the device copy
/// the image internally where it asks for that, and waits for it to come back. Without the library an update
/// fails before it has touched the device.
///
/// The family handlers of the plug-ins derive from it, and must override `wait_for_any_target_device`. The
/// order of the virtual operations is fixed. They run on the worker, except for the callbacks.
class TESSEL_API CsrHidDFU : public BaseDFU, public IDeviceCallback {
public:
    /// Loads the library for the handler's lifetime. The managers are not owned; `params` is copied.
    CsrHidDFU(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
              IDeviceManagerInternal* deviceManagerInternal, const AdditionalFWParams* params);

    /// Whether the library is loaded and has all its functions.
    bool isThirdPartyOK() const;
    /// Every pause takes `scale` microseconds for each millisecond. With a scale other than 1000, the waits
    /// for a device, and for a download that stands still, give up after `scale` milliseconds, rounded up to
    /// whole seconds. Call it before `Start`.
    void setTimeCompression(int scale) { m_timeScale = scale; }

    /// Whether the device has taken an image that it still has to copy internally. It may show the new
    /// version already. Any device may be asked. One that does not answer is asked again for a few seconds,
    /// and then gives false.
    static bool isCopyDue(IDevice& device);

    /// Releases the device.
    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t*) override {}
    void onSystemSuspending() override {}
    void onSystemResuming() override {}
    /// Watches for the end of the internal copy, on the device's report thread.
    void onDataReceived(const ReportDataEventArgs& report) override;

protected:
    ~CsrHidDFU() override;

    void DoUpdateThread() override;

    /// Sends the command that enters driverless DFU mode. Returns whether it was written, and false for a
    /// null device.
    virtual bool switch_to_driverless_dfu(IDevice* device);
    /// Lets the device that `do_wait_for_any_target_device` has found finish its update. `progress` is the
    /// percentage reported so far.
    virtual bool post_process(HID_VIDPID found, int& progress);
    /// Decides whether the device needs the update; the base class always returns true. On false the device
    /// stays untouched and the component counts as completed. `device` is not attached during the call.
    virtual bool is_update_acceptable(IDevice* device, unsigned int languageId, std::wstring version);
    /// Waits for the device after the download and after its reset. The base class only logs an error and
    /// returns false.
    virtual bool wait_for_any_target_device(HID_VIDPID& found);
    /// Returns false when less than two hours of talk time are left, or when the device has no
    /// `IHostCommandExt`. A battery that cannot be read passes the check.
    virtual bool check_battery(IDevice* device);

    /// Waits up to ten minutes for the updated device, which is one of these products, of Corvex or of Dell.
    /// After ten seconds it also gives up when a device is in driverless DFU mode.
    bool do_wait_for_any_target_device(HID_VIDPID& found, int* pids, int count);
    /// Waits up to ten minutes, and gives up when a device shows up in the chip's own USB DFU mode.
    bool wait_for_device(int vid, int pid);
    static bool find_device(int vid, int pid);
    void do_scalable_sleep(int milliseconds) const;

    /// Writes an output report in which this usage is 1. Returns false for a null device and when the write
    /// fails.
    static bool write_usage(IDevice* device, uint16_t page, uint16_t usage);
    static bool reset_device(IDevice* device);
    /// Only checks that the firmware file exists and is not empty.
    bool process_firmware_file() const;
    /// Has the library download the file into the device. On failure it reports the error itself and returns
    /// false.
    bool perform_update(int vid, int pid, int& progress);
    /// Sends the failure that ends the run.
    void report_error(const wchar_t* text);

    const std::wstring m_devicePath;
    const PID_T m_targetPid; ///< the product that the component is for
    const std::wstring m_fileName;
    std::string m_narrowFileName; ///< the library reads it during the download
    IDeviceManagerInternal* const m_deviceManagerInternal;
    const AdditionalFWParams m_params;

private:
    struct ThirdPartyLib;

    /// Reports the start and switches the device into driverless DFU mode. Returns false when it has already
    /// reported the end of the run: a failure, or the completion of an update that is not needed.
    bool leave_firmware(int vid);
    bool follow_download(int& progress);
    bool is_download_failed(int pass);
    bool isThereInASecond() const;
    /// Whether the component leaves the firmware, and so the device's version, as it is.
    bool isLanguagePack() const { return m_params.languageId != 0 || m_params.fileType == DFU_FILE_LANGUAGE; }
    /// A device that refuses the image comes back with its old version.
    bool hasRefusedImage(IDevice& device) const;
    bool copy_internally(IDevice& device, int& progress);
    bool wait_for_copy(int& progress);
    void report_start(int pid, int vid);
    void report_progress(int percentage);
    void report_success();

    const std::unique_ptr<ThirdPartyLib> m_library;
    std::wstring m_productName;
    ChosenDevice m_chosen;
    std::optional<int> m_formerVersion; ///< nothing when the run has begun in the loader
    std::wstring m_returnedPath;        ///< of the updated device
    IDevice* m_copyingDevice = nullptr; ///< set while this object receives its reports
    Corvex::ManualResetEvent m_copyFinished{false};
    int m_timeScale = 1000;
};
