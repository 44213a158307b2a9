#include "DeviceManager/SecondGeneration/Events/BaseDisplayDeviceListener2.h"

#include "Api/Devices/ReportCaps.h"
#include "Base/TypeConverter.h"

BaseDisplayDeviceListener2::BaseDisplayDeviceListener2(IDevice* device)
    : DisplayListener(device, kSecondGenerationPage) {
    subscribe();
}

void BaseDisplayDeviceListener2::onHIDPipeEventReceived(const HIDPipeEventArgs& args) {
    // A message without a payload does not name a softphone either.
    if (args.length > HidPipe::kFirstHeader && BitConverter::ToInt16(args.data, 5) > 0)
        DisplayListener::onHIDPipeEventReceived(args);
}
