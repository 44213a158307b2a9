#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceCallback.h"
#include "Api/Devices/ISilence.h"
#include "DeviceManager/HID/HidAccess.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

class DeviceAttributes;
class IDeviceEventsDisposable;
class IDeviceExtInternal;
class IDeviceListenerDisposable;
class IHostCommandDisposable;

/// An `IDevice` over an open HID device. The device manager makes it, gives it attributes, name and handlers,
/// and then hands it out; only the extension may come later. Its input reports go to the events object first,
/// then to the raw listeners, on the thread of the report reader.
class Device : public IDevice, public ISilence, private IReportReaderCallback {
public:
    /// Takes the open device over.
    Device(HIDAL_Device* handle, const HID_Info& ids, const Product_Info& product, IDeviceManager* manager);
    ~Device() override;
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    /// May be called from inside an event of this device too; the object then goes when the event has been
    /// delivered.
    void Release() override;
    int32_t getProductID() override { return m_ids.ProductID; }
    int32_t getVendorID() override { return m_ids.VendorID; }
    int32_t getVersionNumber() override { return m_ids.VersionNumber; }
    DMResult getDevicePath(wchar_t* buffer, int length) override;
    DMResult getInternalName(wchar_t* buffer, int length) override;
    DMResult getProductName(wchar_t* buffer, int length) override;
    DMResult getManufacturerName(wchar_t* buffer, int length) override;
    DMResult getSerialNumber(wchar_t* buffer, int length) override;
    bool isAttached() override { return m_attached; }
    bool attach() override;
    bool detach() override;
    bool isSupported(unsigned short usage) override;
    DMResult getDeviceAttributes(IDeviceAttributes** out) override;
    DMResult getHostCommand(IHostCommand** out) override;
    DMResult getDeviceEvents(IDeviceEvents** out) override;
    DMResult getDeviceListener(IDeviceListener** out) override;
    DMResult setOption(DeviceOption, int) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getOption(DeviceOption, int*, short, short*) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult registerCallback(IDeviceCallback* listener) override;
    DMResult unregisterCallback(IDeviceCallback* listener) override;
    DMResult getDeviceType(unsigned int* count, DeviceType* types) override;
    IDeviceManager* getDeviceManager() override { return m_manager; }
    bool isSilent() override;

    // For the device manager. The setters return DM_RESULT_ILLEGAL_ARGUMENT for null, and keep the old
    // object.
    void setInternalName(const std::wstring& name) { m_internalName = name; }
    DMResult setDeviceAttributes(DeviceAttributes* attributes); ///< takes them over
    IDeviceAttributes* getDeviceAttributes() const;
    DMResult setHostCommand(std::shared_ptr<IHostCommandDisposable> hostCommand);
    DMResult setDeviceEvents(std::shared_ptr<IDeviceEventsDisposable> events);
    DMResult setDeviceListener(std::shared_ptr<IDeviceListenerDisposable> listener);
    DMResult setDeviceExtInternal(std::shared_ptr<IDeviceExtInternal> extension);
    DMResult getDeviceExtInternal(IDeviceExtInternal** out);

private:
    struct CloseHandle {
        void operator()(HIDAL_Device* handle) const { hidal_close(handle); }
    };

    void OnReportDataReceived(const ReportDataEventArgs& args) override;
    void OnAnswersAgain() override;
    void deliver(const std::function<void()>& event);
    void makeReader(); ///< under m_releaseMutex

    // Each of these members may use those above it, so they are destroyed from the bottom up.
    std::unique_ptr<HIDAL_Device, CloseHandle> m_handle;
    const HID_Info m_ids;
    const Product_Info m_product;
    const std::wstring m_path;
    std::wstring m_internalName;
    IDeviceManager* const m_manager;
    std::shared_ptr<DeviceAttributes> m_attributes;
    std::shared_ptr<IHostCommandDisposable> m_hostCommand;
    std::shared_ptr<IDeviceEventsDisposable> m_events;
    std::shared_ptr<IDeviceListenerDisposable> m_listener;
    std::shared_ptr<IDeviceExtInternal> m_extension;
    DMEvent<IDeviceCallback> m_rawListeners;
    DMEvent<IDeviceAnswerCallback> m_answerListeners; ///< those of them that implement this too
    /// Guards m_released, m_reader and m_handle: a WQ exchange on a worker attaches the device and asks
    /// whether it is silent, and may meet its release.
    std::mutex m_releaseMutex;
    bool m_released = false;
    std::shared_ptr<IReportReader> m_reader; ///< null until somebody attaches or registers
    std::atomic<bool> m_attached = false;
    std::atomic<std::thread::id> m_reportThread; ///< while a report is being delivered
    bool m_releasedInReport = false;             ///< used on that thread only
};
