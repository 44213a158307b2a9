#pragma once

#include "Api/Devices/IDeviceEvents.h"
#include "Api/Firmware/BaseDFU.h"
#include "Api/Firmware/FWUInfo.h"

#include <memory>
#include <mutex>
#include <string>
#include <vector>

class IDeviceSettings;

/// The base of the handlers that talk to a device through its HID interface. It holds the device, exchanges
/// raw reports and keeps the status that is sent when `RunUpdate` has returned.
///
/// The protected operations may be called from any thread, and hold no lock during a call. A removal only
/// marks the device as gone; the object lives on until it is detached and its last user has let go of it.
class CommonDFU : public BaseDFU, public IDFUEventsCallback {
public:
    /// Only releases the announced device.
    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    /// If the path is that of the held device, marks it as gone and calls `onDeviceGone`.
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override {}
    void onSystemResuming() override {}
    /// Runs on the device's report thread, while the device is attached and `wantsDFUEvents` is set.
    void onDFUEventReceived(const DFUEventArgs&) override {}

    /// Device paths are compared without regard to letter case.
    static bool isSamePath(const std::wstring& one, const std::wstring& other);

protected:
    using Device = std::shared_ptr<IDevice>;

    CommonDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager,
              bool wantsDFUEvents);

    /// Runs the whole update on the worker thread, and stores its outcome with `store_status` or
    /// `report_error`.
    virtual void RunUpdate() = 0;
    /// Runs on the device manager's thread. A handler wakes its worker here; it must not detach.
    virtual void onDeviceGone() {}

    /// Calls `RunUpdate`, and then sends the stored status unless there is none or its text is empty.
    void DoUpdateThread() override;
    /// Detaches the device. A handler with threads, timers or readers of its own stops them first and then
    /// calls this.
    void stopThreads() override { detach_device(); }

    // The device

    /// Lets go of a device that is still held, then looks up the one at `m_devicePath` and attaches it.
    /// Returns false when it is not there or has no `IDeviceSettings`.
    virtual bool attach_device() { return attach_device_at(m_devicePath); }
    bool attach_device_at(const std::wstring& path);
    /// Waits until a running `onDFUEventReceived` has returned, so never call it while holding a lock that
    /// the callback takes.
    virtual void detach_device();
    /// Holds the loader with these ids at the device's port, without attaching it. When the path of the
    /// device is not known, there must be only one such loader. Returns false when it is not there.
    bool hold_loader(eVendorID vendorId, eProductID productId);
    /// Returns the held device, or null when none is held or it has gone.
    Device device() const;
    /// Returns the device's settings. The pointer keeps the device alive.
    std::shared_ptr<IDeviceSettings> deviceSettings() const;

    /// Makes the device leave its firmware and come back as its bootloader.
    virtual bool corrupt_device();
    /// Sends one output report, whose first byte is its id. A failure is stored as FWUInfo::ReadFailed.
    virtual bool write_raw_output(const uint8_t* data, int32_t length);
    /// Gives the latest input report whose id is in `buffer[0]`; see `IDeviceUsage::ReadInput`. When none has
    /// come yet, the call still succeeds and the rest of the buffer is zero.
    virtual bool read_inputCT(uint8_t* buffer, int32_t length);

    // The file

    /// Returns whether the firmware file exists.
    virtual bool process_firmware_file();
    /// Reads the firmware file into `m_firmware`. Returns false when it cannot be read or is empty.
    virtual bool read_file();

    // Reports

    /// Replaces the stored status, and sends nothing.
    virtual void store_status(FWUpdateStatus status, const wchar_t* text, int reportId);
    /// Stores FWU_STATUS_ERROR with FWUInfo::FailurePrefix before the text, and sends nothing.
    virtual void report_error(const wchar_t* text);
    void report_status(FWUpdateStatus status, const wchar_t* text);
    /// Sends a progress report, and stores FWU_STATUS_IN_PROGRESS with the text.
    void report_progress(unsigned long percentage, const wchar_t* text, DFUPhase phase);
    /// Sends a status report. Once a device has been attached, the report also names the product and the
    /// file, and a `reportId` other than 0 takes the place of the vendor id.
    void report_status_id(FWUpdateStatus status, const wchar_t* text, int reportId);

    /// Returns the product id of the first device that was attached, or 0 until then.
    int32_t productId() const;

    const std::wstring m_devicePath;
    const std::wstring m_fileName;
    std::vector<uint8_t> m_firmware;

private:
    struct Held {
        Device device;
        std::wstring path;
        IDeviceSettings* settings = nullptr;
        bool isGone = false;
    };
    struct Status {
        FWUpdateStatus status = FWU_STATUS_UNKNOWN;
        std::wstring text;
        int reportId = 0;
    };
    struct Identity {
        int32_t vendorId = 0;
        int32_t productId = 0;
        std::wstring productName;
    };

    void replaceHeld(Held held);
    Identity identity() const;

    const bool m_wantsDFUEvents;
    mutable std::mutex m_stateMutex; ///< guards what follows
    Held m_held;
    Status m_stored;
    Identity m_identity;
};
