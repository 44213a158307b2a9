#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <string>
#include <thread>
#include <vector>

class AbstractLDAPProviderFactory;
class DeviceDecorator;
class IConfigurationManager;
class IConnectedDevice;
class IConnectedDeviceProvider;
class IDevice;
class IDeviceManager;
class IDeviceManagerCallback;
class IHostCommand;
class ILDAPProvider;
class ISessionManager;

/// The texts by which the cloud knows this client and its devices. Narrow texts are UTF-8. Every function
/// takes null pointers and never fails: it returns an empty text, or what its comment says. They may be
/// called from any thread, but those that ask a device not from one that delivers device events.
namespace CloudCommon {

/// Stand for the headset type of a device that only has an H-top selector.
constexpr char HEADSET_TYPE_HTOP_NEW[] = "1024";
constexpr char HEADSET_TYPE_HTOP_LEGACY[] = "1025";

// --- The client

/// The first label of the host in an http or https address.
std::string GetTenantName(const std::string& url);
/// The decimal key of this client for a user, which is remembered for the whole process. Without a user name
/// it is the remembered key, or at first the logged-in user's. Without a system id no new key is made.
std::string GetClientKey(const std::string& tenantId, const std::wstring& systemId,
                         const std::wstring& userName, bool retBothBitLengthClId);
std::string GetClientKey(const std::string& tenantId, const std::wstring& userName,
                         bool retBothBitLengthClId);
/// The key for the configured tenant. Makes and stores a system id when there is none yet.
std::string GetClientId(IConfigurationManager* configManager, const std::wstring& userId,
                        bool retBothBitLengthClId);
/// The configuration's system id, or else the machine's.
std::string getSystemIdFromCfg(IConfigurationManager* configManager);
std::string GetSystemId();
std::string GetOSDisplayName(); ///< the login name
std::string GetUserDomain();

std::string GetCurrentTimestamp();             ///< milliseconds since 1970 UTC
std::string GetCurrentTimestampISOFormatted(); ///< "2019-03-07T10:15:42.123456Z"

// --- Devices

/// The caller releases the device. Null when none is active.
IDevice* GetActiveDevice(ISessionManager* sessionManager);
/// Keeps only the hexadecimal digits.
std::string FixSerialNumber(const std::wstring& serialNumber);
/// A `HeadsetType`, or 0. Waits about a second for a device that has not told it yet.
int GetHeadsetType(IHostCommand* command);
/// The decimal headset type, or else one of the two H-top texts, or else "0".
std::string GetHeadsetOrHtopType(IHostCommand* command);
/// Upper-case hexadecimal. The product id stands in where there is no model id.
std::string GetModelId(const DeviceDecorator& device);
std::string GetModelId(IConnectedDevice* device);
int GetHeadsetModelId(const DeviceDecorator& device);   ///< -1 when there is none
std::wstring GetSerialNumber(IConnectedDevice* device); ///< 32 lower-case hexadecimal digits
/// Waits 300 ms before it asks for VERSION_TYPE_REMOTE.
std::string GetFirmwareVersion(IHostCommand* command, VersionType type);
/// The version of the child with this product id, or "0" when there is no such child.
std::string GetConnectedHeadsetFWVersion(int productId, IConnectedDeviceProvider* provider);
/// The same for the first child behind a base or an adapter.
std::string GetConnectedHeadsetFWVersionFromOriginDevice(int originProductId,
                                                         IConnectedDeviceProvider* provider);
/// The device's own set id, such as "1.2f.0.3", or else its firmware versions joined by dots.
std::string MakeSetId(IHostCommand* command, int productId);
/// Holds "setid" when the device has a set id of its own.
std::vector<std::string> MakeFeaturesSupported(IHostCommand* command, int productId);

// --- Services

/// For the configured directory. The caller owns it.
ILDAPProvider* GetLDAPProvider(AbstractLDAPProviderFactory* factory, IConfigurationManager* configManager);
/// The header lines of an authorised request. They hold the token, so keep them out of the log.
std::vector<std::string> GetRequestHeaders(IConfigurationManager* configManager);
/// The client key followed by the active call's id, or "0".
std::string GetActiveCallId(ISessionManager* sessionManager, IConfigurationManager* configManager);
int64_t GetPollDelay(IConfigurationManager* configManager); ///< minutes, at least 1

/// Unregisters listeners from the device manager without waiting for it. For one thread at a time. The
/// listeners must outlive it, since only its destructor waits.
class DeviceManagerDetacher {
public:
    void Detach(IDeviceManager* manager, IDeviceManagerCallback* callback);

private:
    std::vector<std::jthread> m_threads;
};

} // namespace CloudCommon
