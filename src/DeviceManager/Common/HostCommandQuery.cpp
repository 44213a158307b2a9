#include "DeviceManager/FirstGeneration/HostCommandQuery.h"

#include "DeviceManager/Interfaces/IATDCommand.h"
#include "DeviceManager/Interfaces/IAdvanceSettings.h"
#include "DeviceManager/Interfaces/IAdvanceSettingsExt.h"
#include "DeviceManager/Interfaces/IAudioSense.h"
#include "DeviceManager/Interfaces/IDeviceExtendedInfo.h"
#include "DeviceManager/Interfaces/IDeviceSettings.h"
#include "DeviceManager/Interfaces/IDeviceSettingsExt.h"
#include "DeviceManager/Interfaces/IDisplayDeviceCommand.h"
#include "DeviceManager/Interfaces/IExtendedVersion.h"
#include "DeviceManager/Interfaces/IHostCommandExt.h"
#include "DeviceManager/Interfaces/IHostCommandOption.h"
#include "DeviceManager/Interfaces/IMOCCommand.h"
#include "DeviceManager/Interfaces/IMOCCommandExt.h"
#include "DeviceManager/Interfaces/IOstrelCommand.h"
#include "DeviceManager/Interfaces/IVOIPCall.h"
#include "DeviceManager/Interfaces/IWQCommandInternal.h"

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
