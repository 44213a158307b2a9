#pragma once

#include "Api/Devices/IConnectedDevice.h"
#include "DeviceManager/SecondGeneration/ConnectedDevices/WQConnectedDeviceSettings.h"

#include <array>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

/// A headset, a mobile phone or a further adapter behind a second-generation device.
///
/// It holds a shared pointer to itself on behalf of the extension that lists it. Its release disconnects it,
/// waits for nothing and passes that pointer to the host command of the attached device, so a bare pointer is
/// good for as long as that device object lives. Product id, name, serial number, remote version and ports
/// are asked once. All but the version are still answered after the release, when every other question fails.
///
/// All operations may be called from any thread. No lock of this class is held while the device is asked.
class WQConnectedDevice final : public IConnectedDeviceInternal,
                                public std::enable_shared_from_this<WQConnectedDevice> {
public:
    /// Returns null when the child has not answered yet; see `ChildInvitations`. Logs an error and returns
    /// null when it is neither a phone nor has a USB product id. The caller keeps the attached device alive
    /// meanwhile.
    static IConnectedDeviceInternal* createConnectedDevice(const WQConnectedDeviceAddress& address);
    /// Returns the child at this route in the extension of the host's device, or null. It never makes a
    /// child.
    static std::shared_ptr<WQConnectedDevice> find(const BaseHostCommand2& host, const WQAddress& route);

    ~WQConnectedDevice() override = default;

    /// Does nothing while another attached device is using this one.
    void Release() override;
    DMResult ReleaseInternal(IDevice* device, bool& stillInUse) override;

    int32_t getProductID() override;
    int32_t getVendorID() override;
    DMResult getProductName(wchar_t* buffer, int length) override;
    DMResult getSerialNumber(unsigned char* buffer, int length) override;
    DMResult getVersion(VersionType type, wchar_t* buffer, unsigned int length) override;
    DMResult getManufacturerName(wchar_t* buffer, int length) override;
    DMResult getModelID(unsigned short& id) override;
    DMResult getDeviceSettings(IConnectedDeviceSettings** out) override;
    DMResult registerCallback(IConnectedDeviceCallback* listener) override;
    DMResult unregisterCallback(IConnectedDeviceCallback* listener) override;
    bool IsConnected() override;
    bool IsMobilePhone() override;
    bool IsHeadset() override;
    IConnectedDeviceAddress* getAddress() override { return m_settings.address().clone(); }
    DMEvent<IConnectedDeviceCallback>& getConnectedDeviceEvents() override { return m_callbacks; }
    bool ignorablePort(uint8_t port) override;

    /// Returns the product id that was read at its creation, or 0. It does not ask the device, so the report
    /// thread may call it.
    uint16_t knownProductID() const;
    /// A port that the child does not list has WQ_PORT_TECHNOLOGY_UNKNOWN. Returns nothing when the list
    /// cannot be read.
    std::optional<eWQPortTechnology> getPortTechnology(uint8_t port);

private:
    using Use = WQConnectedDeviceSettings::Use;
    using SerialNumber = std::array<uint8_t, 16>;
    using Ports = std::map<uint8_t, eWQPortTechnology>;

    explicit WQConnectedDevice(const WQConnectedDeviceAddress& address) : m_settings(address) {}

    bool connect();
    bool cutOff(IDevice* device);
    DMResult readProductName(std::wstring& name);
    std::wstring readVersion(VersionType type, const Use& use);
    DMResult populateConnectionTechnologies();
    std::optional<eWQPortTechnology> upStreamTechnology(const Use& use);
    std::optional<bool> classify();

    template <typename Value>
    Value cached(const Value& member) const;
    template <typename Value>
    void cache(Value& member, const Value& value);

    DMEvent<IConnectedDeviceCallback> m_callbacks;

    mutable std::mutex m_mutex; ///< guards what follows, except the settings
    std::shared_ptr<WQConnectedDevice> m_self;
    uint16_t m_productId = 0;
    std::optional<bool> m_isHeadset;
    std::wstring m_productName;
    std::wstring m_remoteVersion;
    std::optional<SerialNumber> m_serialNumber;
    Ports m_ports;

    WQConnectedDeviceSettings m_settings;
};
