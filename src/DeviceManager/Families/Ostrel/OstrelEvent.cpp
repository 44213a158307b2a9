#include "DeviceManager/Families/Ostrel/OstrelEvent.h"

#include "Api/Devices/IDevice.h"
#include "DeviceManager/Common/UsageChanges.h"
#include "DeviceManager/Families/Ostrel/OstrelCommandBase.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr char kFailure[] =
    "virtual DMResult OstrelEvent::setInputReport(const uint8_t *, int32_t) Exception";

/// Their mute button also unmutes the computer's microphone.
constexpr int32_t kProductsWithMicrophone[] = {0x417, 0x418, 0x10A, 0x10B, 0x10C, 0x10D, 0x124,
                                               0x125, 0x129, 0x12A, 0x139, 0x13A, 0x13B, 0x13C};

} // namespace

OstrelEvent::OstrelEvent(IDevice* device) : BaseDeviceEvents(device) {
    uint8_t id = 0;
    const InputUsage input = inputUsage();
    if (input && input->GetReportID(kVendorPage, 0x31, id) == DM_RESULT_SUCCESS) m_pipeModeReport = id;
}

OstrelCommandBase* OstrelEvent::ostrelCommand() const {
    return dynamic_cast<OstrelCommandBase*>(m_hostCommand);
}

DMResult OstrelEvent::setInputReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (!report || length < 1) return DM_RESULT_FAIL;
    try {
        if (!handleReportId(report, length)) usagesReceived(report, length);
        return DM_RESULT_SUCCESS;
    } catch (const std::runtime_error& exception) {
        LOG_ERROR(std::string(kFailure) + ": " + exception.what());
    } catch (...) {
        LOG_ERROR(kFailure);
    }
    return DM_RESULT_FAIL;
}

/// False for a report that is a list of usages.
bool OstrelEvent::handleReportId(const uint8_t* report, int32_t length) {
    const uint8_t id = report[0];
    if (id == 0x0F || m_presenceReport == id)
        wearingStateReceived(report, length);
    else if (id == 0x07)
        HandleMOCReport(report, length);
    else if (id == 0x10)
        HandlePipeData(report, length);
    else if (m_tavikVersionReport == id)
        GetTavikVersion(report, length);
    else
        return m_pipeModeReport == id || m_commandReport == id; // these tell nothing
    return true;
}

void OstrelEvent::wearingStateReceived(const uint8_t* report, int32_t length) {
    if (const auto worn = readData(0x71, report, length))
        fireHeadsetState(*worn == 2 || *worn == 5 ? HEADSET_STATE_DOFF : HEADSET_STATE_DON);
}

void OstrelEvent::usagesReceived(const uint8_t* report, int32_t length) {
    const InputUsage input = inputUsage();
    if (!input) throw std::runtime_error("GetUsages failed");
    std::optional<UsageChanges> changes = readUsageChanges(*input, m_previousUsages, report, length);
    if (!changes) return;
    for (const USAGE usage : changes->made)
        usageMade(usage, report, length);
    for (const USAGE usage : changes->broken)
        usageBroken(usage, report, length);
    m_previousUsages = std::move(changes->active);
}

void OstrelEvent::usageMade(USAGE usage, const uint8_t* report, int32_t length) {
    switch (usage) {
    case 0x32:
    case 0x81:
    case 0x82:
    case 0x8A:
    case 0x8B:
    case 0xA1:
    case 0xB1:
    case 0xB2:
    case 0xB3:
    case 0xB4:
    case 0xB6:
    case 0xB7:
    case 0xB9:
    case 0xBA:
    case 0xBB:
    case 0xBC:
    case 0xBD:
    case 0xBE:
    case 0xBF:
    case 0xDD:
    case 0xF8:
    case 0xF9:
        return ProcessMakeUsage(usage, report, length);
    case 0x80:
        BatteryPowerChanged();
        return dockStateReceived(report, length);
    case 0x89:
        return MobilePresenceChanged(report, length);
    case 0x9C:
    case 0xB5:
        return muteStateChanged();
    case 0xA9:
        return fireHeadsetState(HEADSET_STATE_BTRF_POWER_MODE);
    default:
        return fireButton(HEADSET_BUTTON_UNKNOWN);
    }
}

void OstrelEvent::usageBroken(USAGE usage, const uint8_t* report, int32_t length) {
    switch (usage) {
    case 0x32:
    case 0x81:
    case 0x8A:
    case 0x8B:
    case 0xA1:
    case 0xF9:
        return ProcessBreakUsage(usage, report, length);
    case 0x80:
        BatteryPowerChanged();
        return dockStateReceived(report, length);
    case 0x89:
        return MobilePresenceChanged(report, length);
    case 0x82:
        return headsetOutOfRange();
    default:
        return;
    }
}

void OstrelEvent::dockStateReceived(const uint8_t* report, int32_t length) {
    constexpr HeadsetState kStates[] = {HEADSET_STATE_DOCKED, HEADSET_STATE_UNDOCKED,
                                        HEADSET_STATE_DOCKED_CHARGING};
    if (const auto state = readData(0xD0, report, length))
        fireHeadsetState(*state < std::size(kStates) ? kStates[*state] : HEADSET_STATE_UNKNOWN);
}

void OstrelEvent::muteStateChanged() {
    bool muted = false;
    if (!m_hostCommand || m_hostCommand->getMute(muted) != DM_RESULT_SUCCESS) return;
    const auto* const end = std::end(kProductsWithMicrophone);
    MuteChanged(muted, std::find(std::begin(kProductsWithMicrophone), end, m_device->getProductID()) != end);
}

void OstrelEvent::headsetOutOfRange() {
    HeadsetStateChanged(HEADSET_STATE_OUT_OF_RANGE);
    OstrelCommandBase* const command = ostrelCommand();
    if (!command) return;
    command->SetHeadsetName({});
    command->setBatteryInfo(BT_BATTERY_STATUS_UNKNOWN, 0, BT_CHARGING_STATUS_UNKNOWN);
    HeadsetStateChanged(HEADSET_STATE_BATTERY_INFO);
}
