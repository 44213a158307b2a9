#include "DeviceManager/SecondGeneration/Events/BaseDisplayDeviceListener2.h"

#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/ReportCaps.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/HostCommandCall.h"

BaseDisplayDeviceListener2::BaseDisplayDeviceListener2(IDevice* device)
    : DisplayListener(device, kSecondGenerationPage) {
    subscribe();
}

DMResult BaseDisplayDeviceListener2::setMute(bool mute) {
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& command) { return command.setHeadsetMute(mute); });
}

void BaseDisplayDeviceListener2::onHIDPipeEventReceived(const HIDPipeEventArgs& args) {
    // A message without a payload does not name a softphone either.
    if (args.length > HidPipe::kFirstHeader && BitConverter::ToInt16(args.data, 5) > 0)
        DisplayListener::onHIDPipeEventReceived(args);
}
