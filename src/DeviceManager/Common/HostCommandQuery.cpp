#include "DeviceManager/Common/HostCommandQuery.h"

#include "Api/Devices/IATDCommand.h"
#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IAdvanceSettingsExt.h"
#include "Api/Devices/IAudioSense.h"
#include "Api/Devices/IDeviceExtendedInfo.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IDisplayDeviceCommand.h"
#include "Api/Devices/IExtendedVersion.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IHostCommandOption.h"
#include "Api/Devices/IMOCCommand.h"
#include "Api/Devices/IMOCCommandExt.h"
#include "Api/Devices/IOstrelCommand.h"
#include "Api/Devices/IVOIPCall.h"
#include "Api/Devices/IWQCommandInternal.h"

// clang-format off
bool HostCommandQuery::query(IHostCommand** out) { return find(out); }
bool HostCommandQuery::query(IExtendedVersion** out) { return find(out); }
bool HostCommandQuery::query(IDisplayDeviceCommand** out) { return find(out); }
bool HostCommandQuery::query(IHostCommandExt** out) { return find(out); }
bool HostCommandQuery::query(IDeviceSettings** out) { return find(out); }
bool HostCommandQuery::query(IAdvanceSettings** out) { return find(out); }
bool HostCommandQuery::query(IMOCCommand** out) { return find(out); }
bool HostCommandQuery::query(IMOCCommandExt** out) { return find(out); }
bool HostCommandQuery::query(IOstrelCommand** out) { return find(out); }
bool HostCommandQuery::query(IATDCommand** out) { return find(out); }
bool HostCommandQuery::query(IVOIPCall** out) { return find(out); }
bool HostCommandQuery::query(IAudioSense** out) { return find(out); }
bool HostCommandQuery::query(IDeviceSettingsExt** out) { return find(out); }
bool HostCommandQuery::query(IDeviceExtendedInfo** out) { return find(out); }
bool HostCommandQuery::query(IHostCommandOption** out) { return find(out); }
bool HostCommandQuery::query(IAdvanceSettingsExt** out) { return find(out); }
bool HostCommandQuery::query(IWQCommandInternal** out) { return find(out); }
// clang-format on
