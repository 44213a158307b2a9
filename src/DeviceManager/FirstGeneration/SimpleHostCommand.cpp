#include "DeviceManager/FirstGeneration/SimpleHostCommand.h"

#include "DeviceManager/FirstGeneration/VersionText.h"
#include "DeviceManager/Interfaces/DevMgrExc.h"
#include "DeviceManager/Interfaces/IDevice.h"
#include "DeviceManager/Interfaces/IDeviceAttributes.h"
#include "DeviceManager/Interfaces/IDeviceUsage.h"

namespace {

constexpr uint16_t kTelephonyPage = 0x0B;
constexpr uint16_t kRinger = 0x9E;

} // namespace

DMResult SimpleHostCommand::getMute(bool& muted) const {
    FUNCLOG;
    muted = false;
    return DM_xcptnet([&] { return m_features.readButton(0xB5, muted); });
}

DMResult SimpleHostCommand::writeRinger(bool on) {
    IDeviceAttributes* attributes = nullptr;
    m_device->getDeviceAttributes(&attributes);
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> output(
        attributes ? attributes->GetDeviceUsage(ReportTypeOutput) : nullptr);
    if (!output) return DM_RESULT_FAIL;
    if (const DMResult result = output->AddUsage(kTelephonyPage, kRinger, on)) return result;
    if (const DMResult result = output->SetUsage()) return result;
    return output->WriteReport();
}

DMResult SimpleHostCommand::readVersion(VersionType type, std::wstring& version) const {
    std::vector<uint8_t> bytes;
    if (const DMResult result = m_features.readArray(0x09, bytes)) return result;
    version = packedVersion(bytes, type);
    return version.empty() ? DM_RESULT_FAIL : DM_RESULT_SUCCESS;
}
