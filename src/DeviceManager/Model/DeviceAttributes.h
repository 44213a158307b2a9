#pragma once

#include "Api/Devices/IDeviceAttributes.h"
#include "DeviceManager/HID/HidAccess.h"

#include <atomic>
#include <memory>
#include <vector>

class Capabilities : public ICapabilities {
public:
    void Release() override { delete this; }
    void AddButtonCap(const ButtonCap& cap) override { m_buttons.push_back(cap); }
    void AddValueCap(const ValueCap& cap) override { m_values.push_back(cap); }
    const ButtonCap* GetButtonUsage(uint16_t page, uint16_t usage) const override;
    const ValueCap* GetValueUsage(uint16_t page, uint16_t usage) const override;
    DMResult GetButtonCaps(const ButtonCap** out, unsigned int* count) const override;
    DMResult GetValueCaps(const ValueCap** out, unsigned int* count) const override;
    unsigned GetButtonCapsCount() const override { return static_cast<unsigned>(m_buttons.size()); }
    unsigned GetValueCapsCount() const override { return static_cast<unsigned>(m_values.size()); }

private:
    std::vector<ButtonCap> m_buttons;
    std::vector<ValueCap> m_values;
};

/// The capabilities of one device. They are read when the device is made; only the delay time changes later.
class DeviceAttributes : public IDeviceAttributes {
public:
    /// Throws std::runtime_error when the device's capabilities cannot be read.
    explicit DeviceAttributes(HIDAL_Device* device);

    const DeviceCaps* GetDeviceCaps() const override { return &m_caps; }
    ICapabilities* GetInputCaps() override { return &m_lists[ReportTypeInput]; }
    ICapabilities* GetOutputCaps() override { return &m_lists[ReportTypeOutput]; }
    ICapabilities* GetFeatureCaps() override { return &m_lists[ReportTypeFeature]; }
    int GetDelayTime() const override { return m_delayTime; }
    void SetDelayTime(int milliseconds) override;
    bool HasUsage(uint16_t usage) const override;
    bool HasUsage(uint16_t page, uint16_t usage) const override;
    bool HasBtnUsage(uint16_t usage, ReportType type) const override;
    bool HasValUsage(uint16_t usage, ReportType type) const override;
    bool HasBtnUsage(uint16_t page, uint16_t usage, ReportType type) const override;
    bool HasValUsage(uint16_t page, uint16_t usage, ReportType type) const override;
    IDeviceUsage* GetDeviceUsage(ReportType type) override;
    bool IsConstant(uint16_t usage) const override;
    uint16_t GetReportBufferSizeForUsage(uint16_t page, uint16_t usage, ReportType type) const override;

    /// Whether a device without an installed-devices entry speaks the first or second generation's protocol.
    static bool isCvxHid1UsagePageSupportedDevice(const IDeviceAttributes* attributes);
    static bool isCvxHid2UsagePageSupportedDevice(const IDeviceAttributes* attributes);

private:
    const Capabilities* list(ReportType type) const; ///< null for an unknown type

    const std::shared_ptr<HIDAL_Parser> m_parser;
    DeviceCaps m_caps;
    Capabilities m_lists[3]; ///< by ReportType
    std::atomic<int> m_delayTime = 0;
};
