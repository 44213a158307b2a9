#pragma once

#include "Protocols/CxAudioHidLib/CxAudioHidDev2070x.h"
#include "Protocols/CxAudioHidLib/UsbTransport.h"

/// The successors of the CX2070x. Each class holds only what differs from the one before it.
namespace CxAudio {

class CxAudioHidDev2077x : public CxAudioHidDev2070x {
public:
    explicit CxAudioHidDev2077x(const _HID_DEV_INFO& info);

    Status DeviceGetChipCode(uint32_t* code) override;
    /// The chip version is derived from the firmware's generation. The derived families report 0.
    Status DeviceGetChipVersion(uint8_t* version) override;

protected:
    static constexpr uint8_t kFullPayload = 32;

    CxAudioHidDev2077x() = default;

private:
    enum Generation : uint8_t { kEarlyFirmware = 0, kFirmware07 = 0xA1, kFirmware15 = 0xB0 };

    Status AutoConfigure();

    Generation m_Generation = kEarlyFirmware;
};

class CxAudioHidDev2085x : public CxAudioHidDev2077x {
public:
    explicit CxAudioHidDev2085x(const _HID_DEV_INFO& info) { configureAs(CXHID_DEVTYPE_CX2085x, info); }

    Status DeviceGetChipCode(uint32_t* code) override;

protected:
    CxAudioHidDev2085x() = default;
    void configureAs(DeviceType type, const _HID_DEV_INFO& info);
};

class CxAudioHidDev2089x final : public CxAudioHidDev2085x {
public:
    explicit CxAudioHidDev2089x(const _HID_DEV_INFO& info) { configureAs(CXHID_DEVTYPE_CX2089x, info); }

    Status DeviceGetChipCode(uint32_t* code) override;
};

class CxAudioHidDev2098x : public CxAudioHidDev2085x {
public:
    explicit CxAudioHidDev2098x(const _HID_DEV_INFO& info) { configureAs(CXHID_DEVTYPE_CX2098x, info); }

    Status DeviceGetChipCode(uint32_t* code) override;
    Status StartMonitorButtonReportThread(InputReportCallback callback) override;
    Status StopMonitorButtonReportThread() override { return Status::Ok; }

protected:
    CxAudioHidDev2098x() = default;
};

class CxAudioHidDev2198x final : public CxAudioHidDev2098x {
public:
    explicit CxAudioHidDev2198x(const _HID_DEV_INFO& info);

    Status DeviceGetChipCode(uint32_t* code) override;
    Status DeviceReset() override;
    Status DeviceDisableAudioInterface() override;
    bool IsSupportAudioInterface() override { return CxAudioHidLibUSBIsAudioInterface(); }
    Status SetGPIOCCPin(bool level) override;

private:
    char m_Description[200] = {};
};

} // namespace CxAudio
