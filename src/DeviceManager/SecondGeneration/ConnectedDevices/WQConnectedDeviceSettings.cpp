#include "DeviceManager/SecondGeneration/ConnectedDevices/WQConnectedDeviceSettings.h"

#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "DeviceManager/SecondGeneration/Settings/MuteAlerts.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

using Settings = WQConnectedDeviceSettings;

namespace {

constexpr uint16_t kUSBProductId = 0x0A02;
constexpr uint16_t kCallAnswer = 0x0E04;
constexpr uint16_t kCallEnd = 0x0E06;
constexpr uint16_t kTransmitGain = 0x0E08;
constexpr uint16_t kMakeCall = 0x0E0C;
constexpr uint16_t kRedial = 0x0E0E;
constexpr int kMostLocks = 128;

// clang-format off
/// Pairs the lock of a setting for one phone line with the lock for all lines, which some devices have
/// instead.
constexpr std::pair<uint16_t, uint16_t> kSuccessors[] = {
    {0x0F15, 0x0F02},
    {0x0F16, 0x0F02},
    {0x0F17, 0x0F02},
    {0x0F18, 0x0F04},
    {0x0F19, 0x0F04},
    {0x0F1B, 0x0F04},
    {0x0F1D, 0x0F06},
    {0x0F1F, 0x0F06},
    {0x0F21, 0x0F06},
};
// clang-format on

/// Returns those of the wanted locks that the device has, followed by the successors of those that it lacks.
std::vector<uint16_t> locksToSend(const std::vector<uint16_t>& wanted, const std::vector<uint16_t>& mask,
                                  const WQCapabilities& ids) {
    const auto isInMask = [&](uint16_t id) { return std::ranges::find(mask, id) != mask.end(); };
    std::vector<uint16_t> locks;
    std::ranges::copy_if(wanted, std::back_inserter(locks), isInMask);
    if (locks.size() == wanted.size()) return locks;
    for (const uint16_t id : wanted)
        for (const auto& [old, successor] : kSuccessors)
            if (id == old && !ids.isSettingSupported(id) && isInMask(successor)) locks.push_back(successor);
    return locks;
}

} // namespace

// --- The link to the attached device ----------------------------------------------------------------------

Settings::~WQConnectedDeviceSettings() {
    endQueue(std::move(m_featureLockReads)); // the last read may be what destroys this object
}

Settings::Use::Use(Settings& settings) : m_settings(settings), m_child(settings.m_owner.lock()) {
    auto data = std::make_shared<WQConnectedDeviceData>();
    const std::lock_guard lock(settings.m_mutex);
    static_cast<WQCapabilities&>(*data) = settings.m_ids;
    data->address = settings.m_address.route();
    data->hasLeft = settings.m_hasLeft;
    record = std::move(data);
    if (settings.m_address.discoveredThrough()) host = settings.m_address.getHostCommand();
    if (host) {
        session = &host->wqSettings();
        m_operation = host->childOperations().begin();
    }
    ++settings.m_uses;
}

Settings::Use::~Use() {
    const std::lock_guard lock(m_settings.m_mutex);
    --m_settings.m_uses;
}

WQConnectedDeviceAddress Settings::address() const {
    const std::lock_guard lock(m_mutex);
    return m_address;
}

void Settings::setWQMetaData(const WQCapabilities& ids) {
    const std::lock_guard lock(m_mutex);
    m_ids = ids;
}

void Settings::AddRef() {
    const std::lock_guard lock(m_mutex);
    m_holders.push_back(m_owner.lock());
}

void Settings::Release() {
    std::shared_ptr<void> share; // it may be the child's last owner, so it is dropped after unlocking
    const std::lock_guard lock(m_mutex);
    if (m_holders.empty()) return;
    share = std::move(m_holders.back());
    m_holders.pop_back();
}

bool Settings::inUse() const {
    const std::lock_guard lock(m_mutex);
    return m_uses != 0 || !m_holders.empty();
}

bool Settings::disconnect(IDevice* device) {
    const std::lock_guard lock(m_mutex);
    if (!device || m_address.discoveredThrough() != device) return false;
    m_address.forgetDevices();
    *m_hasLeft = true;
    return true;
}

bool Settings::isMobilePhone() const {
    const std::lock_guard lock(m_mutex);
    const auto has = [this](uint16_t command) { return m_ids.isCommandSupported(command); };
    return !m_ids.isSettingSupported(kUSBProductId) && has(kCallAnswer) && has(kCallEnd) &&
           ((has(kMakeCall) && has(kRedial)) || has(kTransmitGain));
}

bool Settings::hasUSBPID() const {
    const std::lock_guard lock(m_mutex);
    return m_ids.isSettingSupported(kUSBProductId);
}

bool Settings::isSilent() {
    const Use use(*this);
    return !use.session || use.session->isSilent(use.record);
}

// --- Operations that only pass the call on ----------------------------------------------------------------

// clang-format off
#define FORWARD(accessor, args) \
    forward([&](WQDeviceSettings& session, const WQSession::Target& record) { return session.accessor##X WQ_WITH(args, record); })

#define CHILD_API(...) __VA_ARGS__
#define CHILD_OWN CHILD_API
#define CHILD_NO(...)
#define WQ_ACCESSOR(name, CONST, plain, host, child, params, args, ...) \
    CHILD_##child(DMResult Settings::name params { return FORWARD(name, args); })
#include "DeviceManager/SecondGeneration/Settings/WQAccessorList.inc"

DMResult Settings::getAALReportingThreshold(AALReportingThreshold& value) { return FORWARD(getAALAcousticIncidentReportingThresholds, (value.gain, value.duration)); }
DMResult Settings::setAALReportingThreshold(AALReportingThreshold value)  { return FORWARD(setAALAcousticIncidentReportingThresholds, (value.gain, value.duration)); }
DMResult Settings::getTWAReportingPeriod(uint32_t& value)                 { return FORWARD(getAALTWAReportingTimePeriod, (value)); }
DMResult Settings::setTWAReportingPeriod(uint32_t value)                  { return FORWARD(setAALTWAReportingTimePeriod, (value)); }
DMResult Settings::getConversationDynamicsPeriod(uint16_t& value)         { return FORWARD(getConversationDynamicsReportingTimePeriod, (value)); }
DMResult Settings::setConversationDynamicsPeriod(uint16_t value)          { return FORWARD(setConversationDynamicsReportingTimePeriod, (value)); }
// clang-format on

bool Settings::canRestoreDefaults() {
    bool can = false;
    FORWARD(canRestoreDefaults, (can));
    return can;
}

DMResult Settings::getLinkQualityEnable(SerNumDevType part, bool& on) {
    return part == DEVICE_TYPE_HEADSET ? getPortablePartLinkQualityEnable(on) : DM_RESULT_NOT_SUPPORTED;
}

DMResult Settings::setLinkQualityEnable(SerNumDevType part, bool on) {
    return part == DEVICE_TYPE_HEADSET ? setPortablePartLinkQualityEnable(on) : DM_RESULT_NOT_SUPPORTED;
}

DMResult Settings::getLinkQualityPeriod(SerNumDevType part, uint16_t& value) {
    return part == DEVICE_TYPE_HEADSET ? getPortablePartLinkQualityPeriod(value) : DM_RESULT_NOT_SUPPORTED;
}

DMResult Settings::setLinkQualityPeriod(SerNumDevType part, uint16_t value) {
    return part == DEVICE_TYPE_HEADSET ? setPortablePartLinkQualityPeriod(value) : DM_RESULT_NOT_SUPPORTED;
}

// clang-format off
DMResult Settings::getAcousticsReporting(AcousticsReportType kind, bool& on) {
    switch (kind) {
    case ACOUSTICS_REPORT_NONE:                  return DM_RESULT_NOT_SUPPORTED;
    case ACOUSTICS_REPORT_TWA:                   return FORWARD(getAALTWAReportingEnable, (on));
    case ACOUSTICS_REPORT_INCIDENT:              return FORWARD(getAALAcousticIncidentReportingEnable, (on));
    case ACOUSTICS_REPORT_CONVERSATION_DYNAMICS: return FORWARD(getConversationDynamicsReportingEnable, (on));
    }
    return DM_RESULT_FAIL;
}

DMResult Settings::setAcousticsReporting(AcousticsReportType kind, bool on) {
    switch (kind) {
    case ACOUSTICS_REPORT_NONE:                  return DM_RESULT_NOT_SUPPORTED;
    case ACOUSTICS_REPORT_TWA:                   return FORWARD(setAALTWAReportingEnable, (on));
    case ACOUSTICS_REPORT_INCIDENT:              return FORWARD(setAALAcousticIncidentReportingEnable, (on));
    case ACOUSTICS_REPORT_CONVERSATION_DYNAMICS: return FORWARD(setConversationDynamicsReportingEnable, (on));
    }
    return DM_RESULT_FAIL;
}
// clang-format on

// --- Proximity and mute alert -----------------------------------------------------------------------------

DMResult Settings::getProximity() {
    uint8_t selector = 0;
    uint8_t strength = 0;
    SignalStrengthType type{};
    return FORWARD(getCurrentSignalStrengthEvents, (0, selector, strength, type));
}

DMResult Settings::enableProximity(bool on) {
    const SignalStrengthParams params{
        .enable = on, .option2 = true, .byteValue1 = 1, .byteValue2 = 50, .wordValue = 10};
    return FORWARD(setSignalStrengthEvents, (params));
}

DMResult Settings::getMuteAlert(MuteAlertValues& value) {
    MuteAlertMode mode{};
    MuteAlertParameter parameter{};
    if (const DMResult result = FORWARD(getMuteAlert, (mode, parameter))) return result;
    MuteAlerts::decode(mode, parameter, value);
    return DM_RESULT_SUCCESS;
}

DMResult Settings::setMuteAlert(MuteAlertValues value) {
    const auto alert = MuteAlerts::rowOf(value);
    return FORWARD(setMuteAlert, (alert.mode, alert.parameter));
}

// --- Feature lock -----------------------------------------------------------------------------------------

DMResult Settings::getData(CustomData kind) {
    return kind == CUSTOM_DATA_FEATURE_LOCK ? DM_xcptnet([this] { return getFeatureLock(); })
                                            : DM_RESULT_NOT_SUPPORTED;
}

DMResult Settings::setData(CustomData kind, const uint8_t* data, int length) {
    return kind == CUSTOM_DATA_FEATURE_LOCK ? setFeatureLock(data, length) : DM_RESULT_NOT_SUPPORTED;
}

/// The decoder turns the answer into an event for the child's listeners.
DMResult Settings::getFeatureLock() {
    const std::lock_guard lock(m_mutex);
    if (!m_address.discoveredThrough()) return DM_RESULT_FAIL;
    if (!m_featureLockReads) m_featureLockReads = std::make_unique<Platform::SerialQueue>("FeatureLock");
    m_featureLockReads->post([this, owner = m_owner] {
        const std::shared_ptr<void> child = owner.lock();
        uint16_t ids[kMostLocks] = {};
        int count = kMostLocks;
        if (child) FORWARD(getFeatureLock, (ids, count));
    });
    return DM_RESULT_SUCCESS;
}

DMResult Settings::setFeatureLock(const uint8_t* data, int length) {
    if (length < 0 || (length > 0 && !data)) return DM_RESULT_ILLEGAL_ARGUMENT;
    return forward([&](WQDeviceSettings& session, const WQSession::Target& record) {
        std::vector<uint16_t> mask(kMostLocks);
        int count = kMostLocks;
        if (session.getFeatureLockMaskX(mask.data(), count, record)) return DM_RESULT_FAIL;
        mask.resize(count);

        std::vector<uint16_t> wanted(length / sizeof(uint16_t));
        if (!wanted.empty()) std::memcpy(wanted.data(), data, wanted.size() * sizeof(uint16_t));
        const std::vector<uint16_t> locks = locksToSend(wanted, mask, *record);
        return session.setFeatureLockX(locks.data(), static_cast<int>(locks.size()), record);
    });
}
