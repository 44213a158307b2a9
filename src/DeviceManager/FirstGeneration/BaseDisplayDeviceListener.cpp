#include "DeviceManager/FirstGeneration/BaseDisplayDeviceListener.h"

#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/HostCommandCall.h"

BaseDisplayDeviceListener::BaseDisplayDeviceListener(IDevice* device)
    : DisplayListener(device, kVendorPage),
      m_mute(
          "Timer_BaseDisplayDeviceListener_DelayedMuteTimer",
          [this](bool& mute) { return HostCommandListener::getMute(mute); },
          [this](bool mute) { return SetDeviceMute(mute); }) {
    FUNCLOG;
    subscribe();
}

DMResult BaseDisplayDeviceListener::setMute(bool mute) {
    FUNCLOG;
    return DM_xcptnet([&] { return m_mute.set(mute); });
}

DMResult BaseDisplayDeviceListener::SetDeviceMute(bool mute) {
    FUNCLOG;
    IDeviceAttributes* const attributes = m_device.getDeviceAttributes();
    if (!attributes) return DM_RESULT_FAIL;
    IHostCommandExt* const command = dynamic_cast<IHostCommandExt*>(m_hostCommand);
    const bool canMute = attributes->HasBtnUsage(VendorUsage::kMute, ReportTypeFeature) ||
                         attributes->HasBtnUsage(VendorUsage::kMute, ReportTypeOutput);
    return command && canMute ? command->setHeadsetMute(mute) : DM_RESULT_NOT_SUPPORTED;
}
