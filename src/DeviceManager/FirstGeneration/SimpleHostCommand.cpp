#include "DeviceManager/FirstGeneration/SimpleHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/VersionText.h"

#include <memory>
#include <vector>

DMResult SimpleHostCommand::getMute(bool& muted) const {
    FUNCLOG;
    muted = false;
    return DM_xcptnet([&] { return m_features.readButton(VendorUsage::kMute, muted); });
}

DMResult SimpleHostCommand::writeRinger(bool on) {
    IDeviceAttributes* attributes = nullptr;
    m_device->getDeviceAttributes(&attributes);
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> output(
        attributes ? attributes->GetDeviceUsage(ReportTypeOutput) : nullptr);
    if (!output) return DM_RESULT_FAIL;
    if (const DMResult result = output->AddUsage(kTelephonyPage, TelephonyUsage::kRinger, on)) return result;
    if (const DMResult result = output->SetUsage()) return result;
    return output->WriteReport();
}

DMResult SimpleHostCommand::readVersion(VersionType type, std::wstring& version) const {
    std::vector<uint8_t> bytes;
    if (const DMResult result = m_features.readArray(VendorUsage::kPackedVersions, bytes)) return result;
    version = packedVersion(bytes, type);
    return version.empty() ? DM_RESULT_FAIL : DM_RESULT_SUCCESS;
}
