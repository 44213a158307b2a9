#include "DeviceManager/Families/Brevo/BrevoCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"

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
        if (hasValue(VendorUsage::kDTMFKey, ReportTypeOutput))
            return setOutputValue(VendorUsage::kDTMFKey, key);
        return hasValue(VendorUsage::kDialPadKey, ReportTypeFeature)
                   ? setFeatureValue(VendorUsage::kDialPadKey, key)
                   : DM_RESULT_FAIL;
    });
}
