#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

BaseDeviceEvents::BaseDeviceEvents(IDevice* device)
    : ReportDecoder(device, kVendorPage), m_activeUsages(device), m_audioMixer(device),
      m_mute(sharedByDevice<DeviceMute>(device)) {
    FUNCLOG;
    m_device->getHostCommand(&m_hostCommand);
    InitReportIDs();
}

BaseDeviceEvents::~BaseDeviceEvents() = default;

void BaseDeviceEvents::InitReportIDs() {
    m_versionReport = findReport(VendorUsage::kBaseVersion);
    if (!m_versionReport) m_versionReport = findReport(VendorUsage::kHeadsetType);
    m_dfuReport = findReport(VendorUsage::kDFUReport);
    m_commandReport = findReport(VendorUsage::kCommandReport);
    m_mocReport = findReport(VendorUsage::kMOCReport);
    m_tavikVersionReport = findReport(VendorUsage::kTavikVersion);
    m_presenceReport = findReport(VendorUsage::kWearingState);
}

DMResult BaseDeviceEvents::setInputReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (!report || length < 1) return DM_RESULT_FAIL;
    return xcptnet(DM_RESULT_FAIL, [&] {
        const uint8_t id = report[0];
        if (m_versionReport == id) {
            LOG_DEBUG("Version report received");
            GetVersion(report, length);
        } else if (m_tavikVersionReport == id) {
            LOG_DEBUG("Tavik Version report received");
            GetTavikVersion(report, length);
        } else if (m_presenceReport == id) {
            HandlePresence(report, length);
        } else if (m_dfuReport == id) {
            dfuReportReceived(report, length);
        } else if (m_commandReport == id) {
            commandReportReceived(report, length);
        } else if (id == 7 || m_mocReport == id) {
            LOG_DEBUG("MOC report received");
            HandleMOCReport(report, length);
        } else {
            return usageReportReceived(report, length);
        }
        return DM_RESULT_SUCCESS;
    });
}

void BaseDeviceEvents::commandReportReceived(const uint8_t* report, int32_t length) {
    if (length < 2 || settingsAnswerReceived(report, length)) return;
    if (report[1] == 0x5F) return MobileCallerIDReceived(report, length);
    pipeReportReceived(report, length);
}

DMResult BaseDeviceEvents::usageReportReceived(const uint8_t* report, int32_t length) {
    const InputUsage input = inputUsage();
    std::optional<UsageChanges> changes;
    try {
        if (input) changes = m_activeUsages.update(*input, report, length);
    } catch (const DevMgrExc&) {
        LOG_WARN("Fetching usages from report buffer failed. Not able to parse input report");
        return DM_RESULT_FAIL;
    }
    if (!changes) {
        LOG_WARN("GetMaxUsageListLength() returned 0. Not able to parse input report");
        return DM_RESULT_FAIL;
    }
    if (changes->made.empty() && changes->broken.empty()) muteStateRepeated(report, length);
    for (const USAGE usage : changes->made)
        ProcessMakeUsage(usage, report, length);
    for (const USAGE usage : changes->broken)
        ProcessBreakUsage(usage, report, length);
    return DM_RESULT_SUCCESS;
}
