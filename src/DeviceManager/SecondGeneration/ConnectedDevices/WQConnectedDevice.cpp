#include "DeviceManager/SecondGeneration/ConnectedDevices/WQConnectedDevice.h"

#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/ProductIds.h"
#include "DeviceManager/Common/VersionText.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

#include <algorithm>
#include <cwchar>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace {

using Target = WQSession::Target;

/// The technologies of the ports that can lead to a headset, a phone or an adapter.
constexpr int32_t kLinksOfInterest[] = {WQ_PORT_TECHNOLOGY_HEADSET, 8, 9};

} // namespace

template <typename Value>
Value WQConnectedDevice::cached(const Value& member) const {
    const std::lock_guard lock(m_mutex);
    return member;
}

template <typename Value>
void WQConnectedDevice::cache(Value& member, const Value& value) {
    const std::lock_guard lock(m_mutex);
    member = value;
}

// --- Creation ---------------------------------------------------------------------------------------------

IConnectedDeviceInternal* WQConnectedDevice::createConnectedDevice(const WQConnectedDeviceAddress& address) {
    if (WQSession::ReportScope::isActive()) {
        LOG_ERROR("A connected device cannot be made while an input report is being decoded");
        return nullptr;
    }
    const std::shared_ptr<WQConnectedDevice> child(new WQConnectedDevice(address));
    child->m_settings.setOwner(child);
    if (!child->connect()) return nullptr;
    child->cache(child->m_self, child);
    return child.get();
}

bool WQConnectedDevice::connect() {
    const Use opening(m_settings);
    if (!opening.host) {
        LOG_ERROR(" Invalid BaseHostCommand2");
        return false;
    }
    const std::optional<WQCapabilities> ids = opening.host->children().idsOf(*opening.record->address);
    if (!ids) {
        LOG_INFO(" WQHostVersionNegotiation timed out waiting for response");
        return false;
    }
    m_settings.setWQMetaData(*ids);

    const Use use(m_settings); // its record has the child's ids
    const void* const identity = use.record->address.get();
    const bool isPhone = IsMobilePhone();
    if (!isPhone && !m_settings.hasUSBPID()) {
        use.session->WQCloseSession(use.record);
        LOG_ERROR(
            "Discovered WQ node that is not a HS or mobile phone or dongle at%p.Could not connect to device",
            identity);
        return false;
    }
    if (isPhone) use.host->SetMobilePhoneDevice(use.record);
    populateConnectionTechnologies();
    LOG_INFO("WQHostVersionNegotiation to address %p is successful.", identity);
    return true;
}

std::shared_ptr<WQConnectedDevice> WQConnectedDevice::find(const BaseHostCommand2& host,
                                                           const WQAddress& route) {
    WQConnectedDeviceAddress key(&route);
    IConnectedDeviceInternal* found = nullptr;
    if (IDeviceExtInternal* const extension = host.extension())
        extension->getConnectedDeviceFromExternalAddress(&key, &found);
    auto* const child = dynamic_cast<WQConnectedDevice*>(found);
    return child ? child->shared_from_this() : nullptr;
}

// --- Release ----------------------------------------------------------------------------------------------

void WQConnectedDevice::Release() {
    WQConnectedDeviceAddress address = m_settings.address();
    if (address.getOriginDevice() != address.discoveredThrough()) return;
    LOG_INFO("WQConnectedDevice Release ");
    bool stillInUse = false;
    ReleaseInternal(address.discoveredThrough(), stillInUse);
}

DMResult WQConnectedDevice::ReleaseInternal(IDevice* device, bool& stillInUse) {
    const auto self = shared_from_this();
    const bool released = cutOff(device);
    stillInUse = released && m_settings.inUse();
    return released ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

bool WQConnectedDevice::cutOff(IDevice* device) {
    const Use use(m_settings);
    if (!use.host || !m_settings.disconnect(device)) return false;
    use.host->ClearMobilePhoneDevice(use.record->address);
    std::unique_lock lock(m_mutex);
    std::shared_ptr<void> share = std::move(m_self);
    lock.unlock();
    use.host->keepReleasedChild(std::move(share));

    if (IDeviceExtInternal* const extension = use.host->extension()) {
        WQConnectedDeviceAddress key(use.record->address.get());
        IConnectedDeviceInternal* removed = nullptr;
        while (extension->RemoveConnectedDevice(&key, &removed) == DM_RESULT_SUCCESS)
            continue;
        extension->RemoveConnectedDeviceSubtree(&key, true);
    }
    return true;
}

bool WQConnectedDevice::IsConnected() {
    return m_settings.address().discoveredThrough();
}

// --- Settings and listeners -------------------------------------------------------------------------------

DMResult WQConnectedDevice::getDeviceSettings(IConnectedDeviceSettings** out) {
    if (!out) return DM_RESULT_ILLEGAL_ARGUMENT;
    m_settings.AddRef();
    *out = &m_settings;
    return DM_RESULT_SUCCESS;
}

DMResult WQConnectedDevice::registerCallback(IConnectedDeviceCallback* listener) {
    return m_callbacks.subscribe(listener);
}

DMResult WQConnectedDevice::unregisterCallback(IConnectedDeviceCallback* listener) {
    return m_callbacks.cancel_subscription(listener);
}

// --- Identity ---------------------------------------------------------------------------------------------

int32_t WQConnectedDevice::getProductID() {
    const Use use(m_settings);
    uint16_t id = cached(m_productId);
    if (id != 0) return id;
    if (!use.session || use.session->getUSBPIDX(id, use.record) != DM_RESULT_SUCCESS) return 0;
    cache(m_productId, id);
    return id;
}

uint16_t WQConnectedDevice::knownProductID() const {
    return cached(m_productId);
}

int32_t WQConnectedDevice::getVendorID() {
    return kCorvexVendorId;
}

DMResult WQConnectedDevice::readProductName(std::wstring& name) {
    name = cached(m_productName);
    if (!name.empty()) return DM_RESULT_SUCCESS;
    return m_settings.forward([&](WQDeviceSettings& session, const Target& record) {
        wchar_t text[200] = {};
        if (session.getBinominalProductNameX(text, std::size(text), record) != DM_RESULT_SUCCESS)
            if (const DMResult result = session.getHeadsetProductNameX(text, std::size(text), record))
                return result;
        name = text;
        cache(m_productName, name);
        return DM_RESULT_SUCCESS;
    });
}

DMResult WQConnectedDevice::getProductName(wchar_t* buffer, int length) {
    std::wstring name;
    if (const DMResult result = readProductName(name)) return result;
    return copyText(name, buffer, std::max(length, 0));
}

DMResult WQConnectedDevice::getSerialNumber(unsigned char* buffer, int length) {
    SerialNumber number{};
    int32_t size = number.size();
    if (length < size) return DM_RESULT_BUFFER_TOO_SMALL;
    if (!buffer) return DM_RESULT_ILLEGAL_ARGUMENT;
    const Use use(m_settings);
    if (const auto known = cached(m_serialNumber)) {
        number = *known;
    } else {
        if (!use.session) return DM_RESULT_FAIL;
        if (const DMResult result = use.session->getQuellGUIDX(number.data(), size, use.record))
            return result;
        cache(m_serialNumber, std::optional(number));
    }
    std::ranges::copy(number, buffer);
    return DM_RESULT_SUCCESS;
}

/// Returns an empty text when the child does not report the version.
std::wstring WQConnectedDevice::readVersion(VersionType type, const Use& use) {
    if (type == BaseHostCommand2::VERSION_TYPE_SET_ID) return use.host->setIdText(use.record);
    if (type != VERSION_TYPE_REMOTE) return use.session->getFirmwareVersionX(type, use.record);
    std::wstring version = cached(m_remoteVersion);
    if (version.empty()) version = use.session->getFirmwareVersionX(type, use.record);
    if (!version.empty()) cache(m_remoteVersion, version);
    return version;
}

DMResult WQConnectedDevice::getVersion(VersionType type, wchar_t* buffer, unsigned int length) {
    const Use use(m_settings);
    const std::wstring version = use.session ? readVersion(type, use) : std::wstring();
    return version.empty() ? DM_RESULT_FAIL : copyText(version, buffer, length);
}

DMResult WQConnectedDevice::getManufacturerName(wchar_t* buffer, int length) {
    return m_settings.forward([&](WQDeviceSettings& session, const Target& record) {
        return session.getManufacturerX(buffer, length, record);
    });
}

DMResult WQConnectedDevice::getModelID(unsigned short& id) {
    return m_settings.forward(
        [&](WQDeviceSettings& session, const Target& record) { return session.getModelIDX(id, record); });
}

// --- What kind of device it is ----------------------------------------------------------------------------

DMResult WQConnectedDevice::populateConnectionTechnologies() {
    return m_settings.forward([&](WQDeviceSettings& session, const Target& record) {
        std::vector<uint8_t> ports;
        std::vector<uint8_t> technologies;
        if (const DMResult result = session.getConnectionTechnologies(ports, technologies, record))
            return result;
        const std::lock_guard lock(m_mutex);
        for (size_t i = 0; i < std::min(ports.size(), technologies.size()); ++i)
            m_ports[ports[i]] = static_cast<eWQPortTechnology>(technologies[i]);
        return DM_RESULT_SUCCESS;
    });
}

std::optional<eWQPortTechnology> WQConnectedDevice::getPortTechnology(uint8_t port) {
    const auto self = shared_from_this();
    if (cached(m_ports).empty() && populateConnectionTechnologies() != DM_RESULT_SUCCESS) return std::nullopt;
    return cached(m_ports)[port];
}

bool WQConnectedDevice::ignorablePort(uint8_t port) {
    const auto technology = getPortTechnology(port);
    return technology && std::ranges::count(kLinksOfInterest, int32_t{*technology}) == 0;
}

bool WQConnectedDevice::IsMobilePhone() {
    const auto self = shared_from_this();
    return getProductID() == 0 && m_settings.isMobilePhone();
}

/// Returns the technology of the port to which this device is connected, or nothing when that is not known.
std::optional<eWQPortTechnology> WQConnectedDevice::upStreamTechnology(const Use& use) {
    WQConnectedDeviceAddress address = m_settings.address();
    const std::unique_ptr<WQConnectedDeviceAddress> parent(
        static_cast<WQConnectedDeviceAddress*>(address.getUpStreamParentAddress()));
    if (!parent) return std::nullopt;
    const std::shared_ptr<WQAddress> route = parent->route();
    if (!route->isEqual(WQSession::rootAddress().get())) {
        const auto node = find(*use.host, *route);
        return node ? node->getPortTechnology(address.getUpStreamPort()) : std::nullopt;
    }
    eWQPortTechnology technology{};
    const auto isKnown = [&] {
        return use.session->getPortTechnology(address.getUpStreamPort(), technology) == DM_RESULT_SUCCESS;
    };
    // A device object that has never registered with its device has not read the ports yet.
    if (!isKnown()) use.session->populateConnectionTechnologies();
    if (!isKnown()) return std::nullopt;
    return technology;
}

/// Returns whether it is a headset, or nothing while that cannot be decided.
std::optional<bool> WQConnectedDevice::classify() {
    const Use use(m_settings);
    if (!use.host) return std::nullopt;
    if (const auto technology = upStreamTechnology(use))
        return technology == WQ_PORT_TECHNOLOGY_HEADSET && !IsMobilePhone();
    std::wstring name;
    if (!DeviceTest::IsConnectedDeviceSupport(getProductID()) || readProductName(name)) return std::nullopt;
    return wcscasecmp(name.c_str(), L"usb") != 0;
}

bool WQConnectedDevice::IsHeadset() {
    const auto self = shared_from_this();
    std::optional<bool> verdict = cached(m_isHeadset);
    if (!verdict) verdict = classify();
    if (verdict) cache(m_isHeadset, verdict);
    return verdict.value_or(false);
}
