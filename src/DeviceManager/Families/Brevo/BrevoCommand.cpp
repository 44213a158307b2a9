#include "DeviceManager/Families/Brevo/BrevoCommand.h"

#include "Api/Devices/DevMgrExc.h"

DMResult BrevoCommand::startDisplay() {
    if (const DMResult result = setHIDPipeMode(HID_PIPE_MODE_DISPLAY)) return result;
    if (const DMResult result = setEnableHIDPipeAck(true)) return result;
    return setEnableDisplay(true);
}

bool BrevoCommand::isSupported(FeatureType feature) const {
    FUNCLOG;
    return feature == FEATURE_TYPE_DFU || feature == FEATURE_TYPE_MAKE_CALL ||
           BaseHostCommand::isSupported(feature);
}

DMResult BrevoCommand::SendDTMFKey(int key) {
    FUNCLOG;
    return DM_xcptnet([&] {
        if (hasValue(0x9C, ReportTypeOutput)) return setOutputValue(0x9C, key);
        return hasValue(0x9B, ReportTypeFeature) ? setFeatureValue(0x9B, key) : DM_RESULT_FAIL;
    });
}
