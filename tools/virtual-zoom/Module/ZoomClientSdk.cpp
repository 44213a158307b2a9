// The stand-in for Zoom's SDK library. It passes everything to virtual-zoom and back.
#include "Plugins/Softphones/Zoom/ZoomClientSdk.h"

#include "Portico/Export.h"
#include "tools/virtual-zoom/ZoomLink.h"

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>

namespace {

std::unique_ptr<Platform::MessagePort> port;

bool tell(const std::string& text) {
    return ZoomLink::send(ZoomLink::kProgramPort, text);
}

} // namespace

extern "C" {

TESSEL_API zmSdkSetDelegate_t zmSdkSetDelegate;
TESSEL_API zmSdkRegisterAudioDevice_t zmSdkRegisterAudioDevice;
TESSEL_API zmSdkSetAudioCmd_t zmSdkSetAudioCmd;
TESSEL_API zmSdkCleanupAudioDevices_t zmSdkCleanupAudioDevices;

void zmSdkSetDelegate(zmSdkDelegate delegate, void* context) {
    port.reset();
    if (!delegate) return;
    port = Platform::MessagePort::create(ZoomLink::kLibraryPort, [=](std::string_view text) {
        ZMAudioData_s data{};
        data.command = static_cast<ZMAudioCmdData>(std::atoi(std::string(text).c_str()));
        delegate(context, data);
    });
    tell("the product is attached");
}

bool zmSdkRegisterAudioDevice(const char* name, const char* deviceIndex, const char* usbVid,
                              const char* usbPid) {
    return tell(std::string("the product registers ") + name + ": index " + deviceIndex + ", vendor " +
                usbVid + ", product " + usbPid);
}

int32_t zmSdkSetAudioCmd(ZMAudioCmdData command, ZMAudioDevice device) {
    char ids[32];
    std::snprintf(ids, sizeof ids, "%04x:%04x", device.usbVid, device.usbPid);
    return tell(std::to_string(command) + " [" + device.name + ", " + ids + "]") ? 0 : 1;
}

void zmSdkCleanupAudioDevices() {
    tell("the product withdraws its devices");
}

} // extern "C"
