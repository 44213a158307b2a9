#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Firmware/BaseDFU.h"

#include <string>
#include <vector>

/// What the two handlers for devices with a TI chip share: the file, the device that they hold, and their
/// reports. Everything except the callbacks runs on the worker.
class TiHandler : public BaseDFU {
public:
    /// Releases the device.
    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t*) override {}
    void onSystemSuspending() override {}
    void onSystemResuming() override {}

protected:
    using Bytes = std::vector<uint8_t>;

    /// `name` begins the handler's log lines, and `subject` ("Firmware", "Tuning") the texts of its reports.
    TiHandler(const char* name, const wchar_t* subject, const wchar_t* devicePath, const wchar_t* fileName,
              IDeviceManager* deviceManager);

    /// Logs the start, and runs `update` when there is a device manager.
    void DoUpdateThread() override;
    virtual void update() = 0;
    /// Lets go of `m_device`, if there is one.
    virtual void detach_device() = 0;
    void stopThreads() override { detach_device(); }

    /// Returns the device without attaching it, or null when there is no such device.
    OwnedDevice lookUp(const std::wstring& path) const;
    bool fileExists() const;
    /// Returns no bytes when the file cannot be read.
    Bytes readFile() const;

    /// Reports the start, with the ids and the name of `m_device`.
    void report_start();
    /// Reports the percentage, rounded up, when it differs from the last one.
    void report_progress(size_t done, size_t total, DFUPhase phase = DFU_PHASE_WRITING);
    void report_success();
    void report_error(const wchar_t* reason);
    void report(FWUEventArgs report, const std::wstring& text);
    /// Logs the error and returns false.
    static bool fail(const std::string& text);

    const std::wstring m_devicePath;
    const std::wstring m_fileName;
    OwnedDevice m_device;

private:
    const std::string m_name;
    const std::wstring m_subject;
    int m_percentage = 0;
};
