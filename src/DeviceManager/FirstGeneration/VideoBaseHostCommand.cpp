#include "DeviceManager/FirstGeneration/VideoBaseHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Base/TypeConverter.h"

DMResult VideoBaseHostCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    if (type != VERSION_TYPE_USB && type != VERSION_TYPE_BASE) return DM_RESULT_NOT_SUPPORTED;
    if (!text) return DM_RESULT_ILLEGAL_ARGUMENT;
    return DM_xcptnet([&] {
        const bool fits = longtoa(m_device->getVersionNumber(), text, length, 16) >= 0;
        return fits ? DM_RESULT_SUCCESS : DM_RESULT_BUFFER_TOO_SMALL;
    });
}
