#include "DeviceManager/Families/Tavik/TavikHostCommand.h"

#include "Api/Devices/DevMgrExc.h"

#include <vector>

DMResult TavikHostCommand::registerCommand(RegistrationType type) {
    return DM_xcptnet([&] {
        switch (type) {
        case REGISTRATION_SIGNON:
        case REGISTRATION_EXSIGN:
        case REGISTRATION_EXSIGNCM:
        case REGISTRATION_ATTACH:
            initOutputReportBuffers();
            return getDeviceExtendedVersion();
        case REGISTRATION_SIGNOFF:
        case REGISTRATION_DETACH:
        case REGISTRATION_DETACH_SIGNOFF:
            cleanupOutputReportUsages();
            return DM_RESULT_SUCCESS;
        default:
            return DM_RESULT_FAIL;
        }
    });
}

DMResult TavikHostCommand::getDeviceExtendedVersion() {
    return m_attributes ? setTavikVersion() : DM_RESULT_FAIL;
}

DMResult TavikHostCommand::corruptDevice() {
    std::vector<uint8_t> report(getOutputReportSize());
    if (report.size() < 2) return DM_RESULT_FAIL;
    report[0] = 0x61;
    report[1] = 0x30;
    return DM_xcptnet([&] { return writeOutput(report); });
}
