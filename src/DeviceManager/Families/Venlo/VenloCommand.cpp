#include "DeviceManager/Families/Venlo/VenloCommand.h"

DMResult VenloCommand::startDisplay() {
    setHIDPipeMode(HID_PIPE_MODE_DISPLAY);
    setEnableHIDPipeAck(true);
    setEnableDisplay(true);
    return DM_RESULT_SUCCESS;
}

bool VenloCommand::isSupported(FeatureType feature) const {
    FUNCLOG;
    switch (feature) {
    case FEATURE_TYPE_DFU:
    case FEATURE_TYPE_CORDED:
    case FEATURE_TYPE_MAKE_CALL:
    case FEATURE_TYPE_DISPLAY_DEVICE:
        return true;
    default:
        return BaseHostCommand::isSupported(feature);
    }
}
