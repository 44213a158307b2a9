#include "DeviceManager/Families/Ostrel/OstrelEvent.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/Families/Ostrel/OstrelCommandBase.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>
#include <string>

namespace {

constexpr char kFailure[] =
    "virtual DMResult OstrelEvent::setInputReport(const uint8_t *, int32_t) Exception";

} // namespace

OstrelEvent::OstrelEvent(IDevice* device) : BaseDeviceEvents(device) {
    uint8_t id = 0;
    const InputUsage input = inputUsage();
    if (input && input->GetReportID(kVendorPage, VendorUsage::kHidPipeMode, id) == DM_RESULT_SUCCESS)
        m_pipeModeReport = id;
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

/// Handles a report that has a structure of its own. Returns false for a report that is a list of usages.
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
        return m_pipeModeReport == id || m_commandReport == id; // these two reports are ignored
    return true;
}

void OstrelEvent::wearingStateReceived(const uint8_t* report, int32_t length) {
    if (const auto worn = readData(VendorUsage::kWearingState, report, length))
        fireHeadsetState(*worn == 2 || *worn == 5 ? HEADSET_STATE_DOFF : HEADSET_STATE_DON);
}

void OstrelEvent::usagesReceived(const uint8_t* report, int32_t length) {
    const InputUsage input = inputUsage();
    if (!input) throw std::runtime_error("GetUsages failed");
    const auto changes = m_activeUsages.update(*input, report, length);
    if (!changes) return;
    for (const USAGE usage : changes->made)
        usageMade(usage, report, length);
    for (const USAGE usage : changes->broken)
        usageBroken(usage, report, length);
}

void OstrelEvent::usageMade(USAGE usage, const uint8_t* report, int32_t length) {
    switch (usage) {
    case VendorUsage::kMobilePresence:
    case VendorUsage::kHeadsetsInConference:
    case VendorUsage::kInRange:
    case VendorUsage::kMOCStateChanged:
    case VendorUsage::kMOCHookChanged:
    case VendorUsage::kAudioLink:
    case VendorUsage::kVolumeUp:
    case VendorUsage::kVolumeDown:
    case VendorUsage::kVolumeUpHeld:
    case VendorUsage::kVolumeDownHeld:
    case VendorUsage::kMuteHeld:
    case VendorUsage::kTalk:
    case VendorUsage::kPlay:
    case VendorUsage::kPause:
    case VendorUsage::kFastForward:
    case VendorUsage::kRewind:
    case VendorUsage::kNext:
    case VendorUsage::kPrevious:
    case VendorUsage::kStop:
    case VendorUsage::kRejectKey:
    case VendorUsage::kWindowsSpeaker:
    case VendorUsage::kWindowsMicrophone:
        return ProcessMakeUsage(usage, report, length);
    case VendorUsage::kBatteryLevel:
        BatteryPowerChanged();
        return dockStateReceived(report, length);
    case VendorUsage::kOstrelMobilePresence:
        return MobilePresenceChanged(report, length);
    case VendorUsage::kMuteChanged:
    case VendorUsage::kMute:
        return muteStateChanged();
    case VendorUsage::kOstrelRadioPower:
        return fireHeadsetState(HEADSET_STATE_BTRF_POWER_MODE);
    default:
        return fireButton(HEADSET_BUTTON_UNKNOWN);
    }
}

void OstrelEvent::usageBroken(USAGE usage, const uint8_t* report, int32_t length) {
    switch (usage) {
    case VendorUsage::kMobilePresence:
    case VendorUsage::kHeadsetsInConference:
    case VendorUsage::kMOCStateChanged:
    case VendorUsage::kMOCHookChanged:
    case VendorUsage::kAudioLink:
    case VendorUsage::kWindowsMicrophone:
        return ProcessBreakUsage(usage, report, length);
    case VendorUsage::kBatteryLevel:
        BatteryPowerChanged();
        return dockStateReceived(report, length);
    case VendorUsage::kOstrelMobilePresence:
        return MobilePresenceChanged(report, length);
    case VendorUsage::kInRange:
        return headsetOutOfRange();
    default:
        return;
    }
}

void OstrelEvent::dockStateReceived(const uint8_t* report, int32_t length) {
    constexpr HeadsetState kStates[] = {HEADSET_STATE_DOCKED, HEADSET_STATE_UNDOCKED,
                                        HEADSET_STATE_DOCKED_CHARGING};
    const auto value = readData(VendorUsage::kDockState, report, length);
    if (!value || m_dockState == value) return;
    const HeadsetState state = *value < std::size(kStates) ? kStates[*value] : HEADSET_STATE_UNKNOWN;
    // The headset may have been out of its stand all the time, and undocking it answers a call.
    const bool isChange = m_dockState || state != HEADSET_STATE_UNDOCKED;
    m_dockState = value;
    if (isChange) fireHeadsetState(state);
}

void OstrelEvent::muteStateChanged() {
    if (const auto muted = sharedByDevice<DeviceMute>(m_device)->readAfterReport(m_hostCommand))
        MuteChanged(*muted, isIn(ProductSet::kUnmuteComputerMicrophone, m_device->getProductID()));
}

void OstrelEvent::headsetOutOfRange() {
    HeadsetStateChanged(HEADSET_STATE_OUT_OF_RANGE);
    OstrelCommandBase* const command = ostrelCommand();
    if (!command) return;
    command->SetHeadsetName({});
    command->setBatteryInfo(BT_BATTERY_STATUS_UNKNOWN, 0, BT_CHARGING_STATUS_UNKNOWN);
    HeadsetStateChanged(HEADSET_STATE_BATTERY_INFO);
}
