#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Model/Device.h"
#include "DeviceManager/SecondGeneration/ConnectedDevices/WQConnectedDeviceAddress.h"

#include <algorithm>
#include <chrono>
#include <tuple>

// The devices behind the attached one: its headset and the mobile phone.

namespace {

template <typename Object>
using Owned = std::unique_ptr<Object, IDisposableDeleter>;

constexpr size_t kMostPorts = 256;
/// A base may report a change before its answers hold it.
constexpr Platform::Duration kTimeToSettle = std::chrono::seconds(10);

/// Returns the address of the device on a port of the attached one, or null when there can be no such port. A
/// child that is made from it needs the parent and the port to tell whether it is a headset.
Owned<WQConnectedDeviceAddress> addressAt(const BaseHostCommand2& host, uint8_t port) {
    const std::shared_ptr<WQAddress> root = WQSession::rootAddress();
    std::vector<uint8_t> bytes;
    if (!WQAddress::adjustAddressWithPort(root->getAddress(), port, bytes)) return nullptr;
    const WQType1Address route(bytes);
    Owned<WQConnectedDeviceAddress> address(new WQConnectedDeviceAddress(
        const_cast<BaseHostCommand2*>(&host), host.wqSettings().device(), &route, root.get(), port));
    address->m_fromEnumeration = true;
    return address;
}

IConnectedDevice* knownHeadset(IDeviceExt& extension) {
    IConnectedDeviceGroup* found = nullptr;
    if (extension.getConnectedDevices(&found) != DM_RESULT_SUCCESS || !found) return nullptr;
    const Owned<IConnectedDeviceGroup> group(found);
    while (IConnectedDevice* const child = group->getConnectedDevice())
        if (child->IsHeadset()) return child;
    return nullptr;
}

/// Returns the result of `use`. When the child gives no settings, it returns the result of asking for them.
template <typename Use>
DMResult withSettings(IConnectedDevice& child, Use use) {
    IConnectedDeviceSettings* settings = nullptr;
    const DMResult result = child.getDeviceSettings(&settings);
    if (result != DM_RESULT_SUCCESS || !settings) return result;
    return use(*Owned<IConnectedDeviceSettings>(settings));
}

/// Like `withSettings`, for what only a headset can do. Returns DM_RESULT_NOT_SUPPORTED when there is no
/// headset, or when it gives no settings.
template <typename Use>
DMResult onlyWithHeadset(IConnectedDevice* headset, Use use) {
    DMResult result = DM_RESULT_NOT_SUPPORTED;
    if (headset) withSettings(*headset, [&](auto& settings) { return result = use(settings); });
    return result;
}

} // namespace

IDeviceExtInternal* BaseHostCommand2::extension() const {
    auto* const device = dynamic_cast<Device*>(m_device);
    IDeviceExtInternal* extension = nullptr;
    if (device) device->getDeviceExtInternal(&extension);
    return extension;
}

DMResult BaseHostCommand2::setOption(CommandOption option, int) {
    if (option == COMMAND_OPTION_CONNECTED_DEVICES) return getConnectedDevices();
    return option == COMMAND_OPTION_REMOVE_CONNECTED_DEVICES ? removeConnectedDevices()
                                                             : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand2::getOption(CommandOption option, int* value, short, short*) {
    if (option != COMMAND_OPTION_BUSY && option != COMMAND_OPTION_CONNECTED_DEVICES &&
        option != COMMAND_OPTION_LACKS_HEADSET)
        return DM_RESULT_NOT_SUPPORTED;
    if (!value) return DM_RESULT_ILLEGAL_ARGUMENT;
    if (option == COMMAND_OPTION_LACKS_HEADSET) return lacksHeadset(*value);
    if (option == COMMAND_OPTION_BUSY) {
        m_isEnding = true;
        m_children.end();
        *value = m_wqSettings.DeviceWaitingforWQResponse() || m_childOperations.any();
        return DM_RESULT_SUCCESS;
    }
    std::vector<uint8_t> ports(kMostPorts);
    const DMResult result = m_wqSettings.getConnectedDevices(ports);
    if (result == DM_RESULT_SUCCESS) *value = static_cast<int>(ports.size());
    return result;
}

/// Keeps the answer until the base reports a change, and asks again each time until that has settled.
DMResult BaseHostCommand2::lacksHeadset(int& value) {
    // A headset on its cable or a speakerphone has such a port too, for a phone. Only a base tells whether
    // its headset is in range.
    if (!m_usages.hasButton(SecondGenerationUsage::kInRange, ReportTypeInput) ||
        DeviceTest::IsConnectedDeviceSupport(m_device->getProductID()))
        return DM_RESULT_NOT_SUPPORTED;
    const Platform::TimePoint asked = Platform::now();
    {
        const std::lock_guard lock(m_mutex);
        if (m_lacksHeadset && m_lacksHeadset->asked > m_headsetChange.load() + kTimeToSettle) {
            value = m_lacksHeadset->isLacking;
            return DM_RESULT_SUCCESS;
        }
    }
    std::vector<uint8_t> used(kMostPorts), ports, technologies;
    if (const DMResult result = m_wqSettings.getConnectionTechnologies(ports, technologies, {}))
        return result;
    if (const DMResult result = m_wqSettings.getConnectedDevices(used)) return result;
    bool hasPort = false, hasHeadset = false;
    for (size_t i = 0; i < ports.size(); ++i) {
        if (technologies[i] != WQ_PORT_TECHNOLOGY_HEADSET) continue;
        hasPort = true;
        hasHeadset = hasHeadset || std::ranges::count(used, ports[i]) != 0;
    }
    value = hasPort && !hasHeadset;
    const std::lock_guard lock(m_mutex);
    m_lacksHeadset = {asked, value != 0};
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::getConnectedDevices() {
    if (DeviceTest::IsConnectedDeviceSupport(m_device->getProductID())) return DM_RESULT_FAIL;
    std::vector<uint8_t> ports(kMostPorts);
    if (const DMResult result = m_wqSettings.getConnectedDevices(ports)) return result;
    if (!extension()) return DM_RESULT_FAIL;
    for (const uint8_t port : ports)
        if (const Owned<WQConnectedDeviceAddress> address = addressAt(*this, port))
            m_children.expect(*address);
    return DM_RESULT_SUCCESS;
}

void BaseHostCommand2::announce(const WQConnectedDeviceAddress& address, bool connected) const {
    IDeviceExtInternal* const children = extension();
    Owned<WQConnectedDeviceAddress> copy(new WQConnectedDeviceAddress(address));
    if (children && children->ConnectedDisconnectedDeviceEvent(copy.get(), connected) == DM_RESULT_SUCCESS)
        std::ignore = copy.release(); // the event owns it now
}

DMResult BaseHostCommand2::removeConnectedDevices() {
    IDeviceExtInternal* const children = extension();
    WQConnectedDeviceAddress root(this, m_device, WQSession::rootAddress().get(), nullptr, 0);
    return children ? children->RemoveConnectedDeviceSubtree(&root, true) : DM_RESULT_FAIL;
}

void BaseHostCommand2::keepReleasedChild(std::shared_ptr<void> child) {
    const std::lock_guard lock(m_mutex);
    m_releasedChildren.push_back(std::move(child));
}

// --- The headset ------------------------------------------------------------------------------------------

DMResult BaseHostCommand2::getConnectedHeadset(IConnectedDevice** headset) const {
    IDeviceExtInternal* const children = extension();
    if (!children || DeviceTest::IsConnectedDeviceSupport(m_device->getProductID()))
        return DM_RESULT_NOT_SUPPORTED;
    if ((*headset = knownHeadset(*children))) return DM_RESULT_SUCCESS;

    std::vector<uint8_t> ports(kMostPorts);
    if (m_wqSettings.getConnectedDevices(ports) != DM_RESULT_SUCCESS) return DM_RESULT_NOT_SUPPORTED;
    if (ports.empty()) return DM_RESULT_DATA_NOT_AVAILABLE;
    const WQSession::Listening listening(*m_device);
    for (const uint8_t port : ports) {
        const Owned<WQConnectedDeviceAddress> address = addressAt(*this, port);
        if (!address || !m_children.answers(*address->route()) ||
            children->getConnectedDevice(address.get(), headset) || !*headset)
            break;
        if ((*headset)->IsHeadset()) return DM_RESULT_SUCCESS;
    }
    return DM_RESULT_NOT_SUPPORTED;
}

IConnectedDevice* BaseHostCommand2::connectedHeadset() const {
    IConnectedDevice* headset = nullptr;
    return DM_xcptnet([&] { return getConnectedHeadset(&headset); }) == DM_RESULT_SUCCESS ? headset : nullptr;
}

DMResult BaseHostCommand2::getHeadsetProductName(wchar_t* name, int length) const {
    FUNCLOG;
    if (IConnectedDevice* const headset = connectedHeadset()) return headset->getProductName(name, length);
    if (m_wqSettings.getBinominalProductNameX(name, length, {}) == DM_RESULT_SUCCESS)
        return DM_RESULT_SUCCESS;
    return m_wqSettings.getHeadsetProductName(name, length);
}

DMResult BaseHostCommand2::getHeadsetState(HeadsetState& state) const {
    IConnectedDevice* const headset = connectedHeadset();
    if (!headset) return m_wqSettings.getHeadsetState(state);
    return withSettings(*headset, [&](auto& settings) { return settings.getHeadsetState(state); });
}

DMResult BaseHostCommand2::getProximity() {
    FUNCLOG;
    return onlyWithHeadset(connectedHeadset(), [](auto& settings) { return settings.getProximity(); });
}

DMResult BaseHostCommand2::enableProximity(bool on) {
    FUNCLOG;
    return onlyWithHeadset(connectedHeadset(), [on](auto& settings) { return settings.enableProximity(on); });
}

// --- The mobile phone -------------------------------------------------------------------------------------

WQSession::Target BaseHostCommand2::mobilePhone() const {
    const std::lock_guard lock(m_mutex);
    return m_mobilePhone;
}

DMResult BaseHostCommand2::SetMobilePhoneDevice(std::shared_ptr<WQConnectedDeviceData> phone) {
    const std::lock_guard lock(m_mutex);
    m_mobilePhone.swap(phone);
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::ClearMobilePhoneDevice(std::shared_ptr<WQAddress> address) {
    WQSession::Target dropped; // destroyed after unlocking
    const std::lock_guard lock(m_mutex);
    if (m_mobilePhone && address && address->contains(m_mobilePhone->address.get()))
        dropped.swap(m_mobilePhone);
    return DM_RESULT_SUCCESS;
}

bool BaseHostCommand2::isMobileWQAddress(std::shared_ptr<WQAddress> address) const {
    const WQSession::Target phone = mobilePhone();
    if (!phone || !phone->address) return false;
    const bool matches = phone->address->isEqual(address.get());
    LOG_INFO("isMobileWQAddress: m_mobilePhoneAddress val Match %d", matches);
    return matches;
}

bool BaseHostCommand2::isMobileNumberValid(const std::wstring& number) const {
    FUNCLOG;
    const size_t afterPlus = number.starts_with(L'+') ? 1 : 0;
    if (number.size() >= 2 && number.find_first_not_of(L"*#0123456789", afterPlus) == number.npos)
        return true;
    LOG_DEBUG("Invalid mobile number dialed: " + utf8(number));
    return false;
}

DMResult BaseHostCommand2::AnswerMobileCall() {
    return m_wqSettings.callAnswerX(mobilePhone());
}

DMResult BaseHostCommand2::EndMobileCall() {
    return m_wqSettings.callEndX(mobilePhone());
}

DMResult BaseHostCommand2::Redial() {
    return m_wqSettings.RedialX(mobilePhone());
}

DMResult BaseHostCommand2::MakeMobileCall(const wchar_t* number, int length) {
    return m_wqSettings.MakeCallX(number, length, mobilePhone());
}

/// The headset that carries the phone knows the status, and tells it as an event.
DMResult BaseHostCommand2::GetMobileCallStatus() {
    const WQSession::Target phone = mobilePhone();
    if (!phone || !phone->address) return DM_RESULT_NOT_SUPPORTED;
    IConnectedDevice* headset = nullptr;
    if (const DMResult result = getConnectedHeadset(&headset)) return result;
    const Owned<IConnectedDeviceAddress> headsetAddress(headset->getAddress());
    WQConnectedDeviceAddress phoneAddress(phone->address.get());
    if (!headsetAddress || !headsetAddress->contains(&phoneAddress)) return DM_RESULT_SUCCESS;
    return withSettings(*headset, [](auto& settings) { return settings.getHeadsetCallStatus(); });
}
