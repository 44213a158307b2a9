#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <functional>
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
/// accepts null pointers and never fails: it then returns an empty text, or what its comment says. The
/// functions may be called from any thread, except that those which ask a device must not be called from a
/// thread that delivers device events.
namespace CloudCommon {

/// These stand for the headset type of a device that only has an H-top selector.
constexpr char HEADSET_TYPE_HTOP_NEW[] = "1024";
constexpr char HEADSET_TYPE_HTOP_LEGACY[] = "1025";

// --- The client

/// Returns the first label of the host in an http or https address.
std::string GetTenantName(const std::string& url);
/// Returns the decimal key of this client for a user, and remembers it for the whole process. With an empty
/// user name it returns the remembered key or, if there is none yet, that of the logged-in user. Without a
/// system id no new key is made.
std::string GetClientKey(const std::string& tenantId, const std::wstring& systemId,
                         const std::wstring& userName, bool retBothBitLengthClId);
std::string GetClientKey(const std::string& tenantId, const std::wstring& userName,
                         bool retBothBitLengthClId);
/// Returns the client key for the configured tenant. Makes and stores a system id when there is none yet.
std::string GetClientId(IConfigurationManager* configManager, const std::wstring& userId,
                        bool retBothBitLengthClId);
/// Returns the configuration's system id, or else the machine's.
std::string getSystemIdFromCfg(IConfigurationManager* configManager);
std::string GetSystemId();
std::string GetOSDisplayName(); ///< the login name
std::string GetUserDomain();

std::string GetCurrentTimestamp();             ///< milliseconds since 1970 UTC
std::string GetCurrentTimestampISOFormatted(); ///< "2019-03-07T10:15:42.123456Z"

// --- Devices

/// Returns the active device, which the caller releases, or null when none is active.
IDevice* GetActiveDevice(ISessionManager* sessionManager);
/// Keeps only the hexadecimal digits.
std::string FixSerialNumber(const std::wstring& serialNumber);
/// Returns a `HeadsetType`, which is HEADSET_TYPE_UNKNOWN when there is none. Waits about a second for a
/// device that has not reported its type yet.
int GetHeadsetType(IHostCommand* command);
/// Returns the headset type in decimal. Without one it returns HEADSET_TYPE_HTOP_NEW or
/// HEADSET_TYPE_HTOP_LEGACY for a device with an H-top selector, and otherwise "0".
std::string GetHeadsetOrHtopType(IHostCommand* command);
/// Returns the model id in upper-case hexadecimal, or the product id for a device that has no model id.
std::string GetModelId(const DeviceDecorator& device);
std::string GetModelId(IConnectedDevice* device);
int GetHeadsetModelId(const DeviceDecorator& device);   ///< -1 when there is none
std::wstring GetSerialNumber(IConnectedDevice* device); ///< 32 lower-case hexadecimal digits
/// Waits 300 ms before it asks for VERSION_TYPE_REMOTE.
std::string GetFirmwareVersion(IHostCommand* command, VersionType type);
/// Returns the version of the child with this product id, or "0" when there is no such child.
std::string GetConnectedHeadsetFWVersion(int productId, IConnectedDeviceProvider* provider);
/// Returns the version of the first child behind a base or an adapter, or "0" when there is none.
std::string GetConnectedHeadsetFWVersionFromOriginDevice(int originProductId,
                                                         IConnectedDeviceProvider* provider);
/// Returns the device's own set id, such as "1.2f.0.3", or else its firmware versions joined by dots.
std::string MakeSetId(IHostCommand* command, int productId);
/// The result holds "setid" when the device has a set id of its own.
std::vector<std::string> MakeFeaturesSupported(IHostCommand* command, int productId);

// --- Services

/// Creates a provider for the configured LDAP directory. The caller owns it. `giveUp` is that of
/// `LDAPParams`.
ILDAPProvider* GetLDAPProvider(AbstractLDAPProviderFactory* factory, IConfigurationManager* configManager,
                               std::function<bool()> giveUp);
/// Returns the header lines of an authorised request. They hold the token, so keep them out of the log.
std::vector<std::string> GetRequestHeaders(IConfigurationManager* configManager);
std::vector<std::string> GetRequestHeaders(const std::string& accessToken);
/// Returns the client key followed by the active call's id, or "0" when no call is active.
std::string GetActiveCallId(ISessionManager* sessionManager, IConfigurationManager* configManager);
int64_t GetPollDelay(IConfigurationManager* configManager); ///< minutes, at least 1

/// Unregisters listeners from the device manager without waiting for it. Only one thread may use it at a
/// time. The listeners must outlive it, since only its destructor waits.
class DeviceManagerDetacher {
public:
    void Detach(IDeviceManager* manager, IDeviceManagerCallback* callback);

private:
    std::vector<std::jthread> m_threads;
};

} // namespace CloudCommon
