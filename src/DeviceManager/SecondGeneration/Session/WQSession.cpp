#include "DeviceManager/SecondGeneration/Session/WQSession.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/SecondGeneration/Session/WQChannel.h"
#include "DeviceManager/SecondGeneration/Session/WQController.h"
#include "Protocols/WQEncoder/WQIdTables.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <set>

namespace {

constexpr int kLastMessageType = 13;
constexpr uint16_t kConnectionStatus = 0x0C00;
constexpr uint16_t kConnectionTechnologies = 0x0C04;
constexpr size_t kMaxStatusLength = 256;
constexpr std::chrono::seconds kFirstMetadataTimeout{9};

/// The metadata of the attached devices, by path. It outlives their sessions.
struct KnownDevices {
    std::mutex wqCapsMutex;
    std::condition_variable changed;
    std::map<std::wstring, WQCapabilities> WQcaps;
};

/// Never destroyed: report threads may still run while the process ends.
KnownDevices& known() {
    static auto* const devices = new KnownDevices;
    return *devices;
}

template <typename Question>
bool askCapabilities(const std::wstring& path, Question question) {
    const std::lock_guard lock(known().wqCapsMutex);
    return question(known().WQcaps[path]);
}

std::wstring pathOf(IDevice* device) {
    wchar_t path[256] = {};
    device->getDevicePath(path, std::size(path));
    return path;
}

bool isListed(std::span<const uint16_t> ids, uint16_t id) {
    return std::ranges::find(ids, id) != ids.end();
}

/// Returns those ids of one list in the metadata that the host knows. The others are logged when `kind` is
/// given.
std::set<uint16_t> knownIds(const WQElementPtr& list, std::span<const uint16_t> table, const char* kind) {
    std::set<uint16_t> ids;
    for (const uint16_t id : WQConvert::getSArrayValue(list)) {
        if (isListed(table, id))
            ids.insert(id);
        else if (kind)
            LOG_WARN("Device supports unregistered %s %d", kind, static_cast<int16_t>(id));
    }
    return ids;
}

std::string describe(std::span<const uint8_t> bytes) {
    wq_deque stream(bytes.begin(), bytes.end());
    WQPacket packet;
    packet.deserialize(stream);
    return packet.WQStringForDebugging();
}

/// Reads a setting whose value begins with two byte arrays.
bool readTwoLists(const WQSession& session, uint16_t id, const WQSession::Target& data,
                  std::vector<uint8_t>& first, std::vector<uint8_t>& second) {
    WQPacket packet(WQSession::addressOf(data), WQ_GET_SETTING, id);
    if (session.ResponseX(packet, data) != DM_RESULT_SUCCESS || !packet.getPayloadElement(2)) return false;
    first = WQConvert::getBArrayValue(packet.getPayloadElement(1));
    second = WQConvert::getBArrayValue(packet.getPayloadElement(2));
    return true;
}

} // namespace

WQSession::Route WQSession::routeOf(const std::shared_ptr<WQAddress>& address) {
    return WQAddress::adjustAddress(address)->getAddress();
}

WQSession::WQSession(IDevice* device)
    : m_device(device), m_devicePath(pathOf(device)),
      m_controller(WQController::of(device->getDeviceManager())),
      m_channel(std::make_unique<WQChannel>(device)), m_turn(sharedByDevice<Turn>(device)) {}

WQSession::~WQSession() = default;

std::shared_ptr<WQAddress> WQSession::rootAddress() {
    return std::make_shared<WQType1Address>();
}

std::shared_ptr<WQAddress> WQSession::addressOf(const Target& data) {
    return data && data->address ? data->address : rootAddress();
}

bool WQSession::IsPacketFromRootAddress(const WQPacket& packet) {
    return WQType1Address().isEqual(packet.getAddress().get());
}

bool WQSession::isWQSupported() const {
    IDeviceAttributes* attributes = nullptr;
    return m_device->getDeviceAttributes(&attributes) == DM_RESULT_SUCCESS && attributes &&
           attributes->HasUsage(kSecondGenerationPage, SecondGenerationUsage::kWQData);
}

// --- Supported ids ----------------------------------------------------------------------------------------

bool WQSession::isSettingSupported(uint16_t id) const {
    if (!isWQSupported()) return false;
    if (!ReportScope::isActive()) {
        std::unique_lock lock(known().wqCapsMutex);
        Platform::waitFor(known().changed, lock, kFirstMetadataTimeout,
                          [] { return !known().WQcaps.empty(); });
    }
    return askCapabilities(m_devicePath, [id](const auto& ids) { return ids.isSettingSupported(id); });
}

bool WQSession::isCommandSupported(uint16_t id) const {
    return askCapabilities(m_devicePath, [id](const auto& ids) { return ids.isCommandSupported(id); });
}

bool WQSession::isEventSupported(uint16_t id) const {
    return askCapabilities(m_devicePath, [id](const auto& ids) { return ids.isEventSupported(id); });
}

bool WQSession::isSettingInMetadata(const Target& data, uint16_t id) const {
    if (data) return data->isSettingSupported(id);
    openIfUnknown();
    return isSettingSupported(id);
}

bool WQSession::isCommandInMetadata(const Target& data, uint16_t id) const {
    if (data) return data->isCommandSupported(id);
    openIfUnknown();
    return isCommandSupported(id);
}

/// Without this, the first accessor would choose its id before its exchange has brought the metadata.
void WQSession::openIfUnknown() const {
    if (!isWQSupported() || isOpen()) return;
    const auto isEmpty = [](const auto& ids) { return ids.settings.empty() && ids.commands.empty(); };
    if (askCapabilities(m_devicePath, isEmpty)) InitDevice();
}

bool WQSession::SettingExists(uint16_t id) {
    return isListed(WQsettings_in, id);
}

bool WQSession::CommandExists(uint16_t id) {
    return isListed(WQcommands_in, id);
}

bool WQSession::EventExists(uint16_t id) {
    return isListed(WQevents_in, id);
}

// --- Bytes ------------------------------------------------------------------------------------------------

DMResult WQSession::setWQData(CustomData kind, const uint8_t* bytes, int32_t length) const {
    FUNCLOG;
    if (kind != CUSTOM_DATA_WQ_RECEIVED && kind != CUSTOM_DATA_WQ_SEND) return DM_RESULT_SUCCESS;
    if (length < 0 || (!bytes && length > 0)) return DM_RESULT_ILLEGAL_ARGUMENT;
    const std::span packet(bytes, static_cast<size_t>(length));
    return DM_xcptnet([&] {
        if (kind == CUSTOM_DATA_WQ_RECEIVED) {
            receive(wq_deque(packet.begin(), packet.end()));
            return DM_RESULT_SUCCESS;
        }
        LOG_INFO("WQPacket sending. " + describe(packet));
        return m_channel->writeToHIDInternal(packet);
    });
}

DMResult WQSession::setData(CustomData kind, const wq_deque& bytes) const {
    return DM_xcptnet([&] {
        const std::vector<uint8_t> joined(bytes.begin(), bytes.end());
        return setWQData(kind, joined.data(), static_cast<int32_t>(joined.size()));
    });
}

void WQSession::receive(wq_deque bytes) const {
    WQPacket packet;
    if (packet.deserialize(bytes) != WQPacket::kRead || packet.getMessageType() > kLastMessageType) return;
    if (const auto controller = m_controller.lock())
        controller->heard(m_devicePath, routeOf(packet.getAddress()));

    if (packet.getMessageType() == WQ_METADATA && packet.getPacketType() != WQ_PACKET_FILE_TRANSFER)
        populateMetadata(packet);
    if (packet.getMessageType() == WQ_PROTOCOL_REJECTION && !IsPacketFromRootAddress(packet) &&
        m_childHandler)
        m_childHandler(routeOf(packet.getAddress()), std::nullopt);
    // The sessions of all objects of a device receive each packet; only the one that asked logs the answer.
    if (!m_channel->store(packet)) return;
    LOG_INFO("WQPacket received. " + packet.WQStringForDebugging());
    responseIsReceived();
}

bool WQSession::DeviceWaitingforWQResponse() const {
    return m_channel->isWaiting();
}

void WQSession::responseIsReceived() const {
    LOG_TRACE("Notify all that response is received.");
    m_channel->wake();
}

void WQSession::populateMetadata(const WQPacket& metadata) const {
    const std::vector<uint8_t> byteIds = WQConvert::getBArrayValue(metadata.getPayloadElement(3));
    const WQCapabilities capabilities = {
        .events = knownIds(metadata.getPayloadElement(2), WQevents_in, "event"),
        .commands = knownIds(metadata.getPayloadElement(0), WQcommands_in, nullptr),
        .settings = knownIds(metadata.getPayloadElement(1), WQsettings_in, "setting"),
        .byteIds = {byteIds.begin(), byteIds.end()},
    };
    if (IsPacketFromRootAddress(metadata)) {
        {
            const std::lock_guard lock(known().wqCapsMutex);
            known().WQcaps[m_devicePath] = capabilities;
        }
        known().changed.notify_all();
        if (const auto controller = m_controller.lock()) controller->onDeviceInit(m_devicePath.c_str());
        return;
    }
    if (m_childHandler) m_childHandler(routeOf(metadata.getAddress()), capabilities);
}

// --- Ports ------------------------------------------------------------------------------------------------

DMResult WQSession::getConnectionTechnologies(std::vector<uint8_t>& ports, std::vector<uint8_t>& technologies,
                                              const Target& data) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        // This follows every sign-on, so a device that has just failed to open is not asked a second time,
        // and its metadata is not waited for.
        constexpr uint16_t id = kConnectionTechnologies;
        const auto isListed = [](const auto& ids) { return ids.isSettingSupported(id); };
        if (!(data ? isListed(*data) : askCapabilities(m_devicePath, isListed)))
            return DM_RESULT_NOT_SUPPORTED;
        std::vector<uint8_t> first, second;
        if (!readTwoLists(*this, id, data, first, second) || first.size() != second.size())
            return DM_RESULT_FAIL;
        ports = std::move(first);
        technologies = std::move(second);
        return DM_RESULT_SUCCESS;
    });
}

DMResult WQSession::populateConnectionTechnologies() {
    std::vector<uint8_t> ports, technologies;
    const DMResult result = getConnectionTechnologies(ports, technologies, {});
    const std::lock_guard lock(m_mutex);
    for (size_t i = 0; i < ports.size(); ++i)
        m_portTechnologies[ports[i]] = static_cast<eWQPortTechnology>(technologies[i]);
    return result;
}

DMResult WQSession::getPortTechnology(uint8_t port, eWQPortTechnology& technology) const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_portTechnologies.find(port);
    const bool isKnown = found != m_portTechnologies.end();
    technology = isKnown ? found->second : WQ_PORT_TECHNOLOGY_UNKNOWN;
    return isKnown ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult WQSession::getConnectedDevices(std::vector<uint8_t>& list) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        std::vector<uint8_t> status, ports;
        if (!readTwoLists(*this, kConnectionStatus, {}, status, ports)) return DM_RESULT_FAIL;
        if (status.size() > kMaxStatusLength || ports.size() > list.size()) return DM_RESULT_FAIL;
        list = std::move(ports);
        return DM_RESULT_SUCCESS;
    });
}
