#include "Updates/Common/CloudCommon.h"

#include "Api/Calls/ICallManagerState.h"
#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceExtendedInfo.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Settings/IConnectedDeviceProvider.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Portico/Clock.h"
#include "Utility/Computer/SystemInfo.h"
#include "Utility/Network/ILDAPProvider.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>

using Corvex::SystemInfo;
using namespace std::chrono_literals;

namespace CloudCommon {
namespace {

constexpr int32_t kGlobalCatalogPort = 3268;
constexpr int32_t kSecureGlobalCatalogPort = 3269;

std::string factText(bool (*fact)(std::wstring&)) {
    std::wstring text;
    fact(text);
    return utf8(text);
}

void logClientId(const std::string& id, bool retBothBitLengthClId) {
    LOG_INFO("ClientId: %s with parameter retBothBitLengthClId = %d", id.c_str(), retBothBitLengthClId);
}

std::optional<int32_t> modelIdOf(const DeviceDecorator& device, SerNumDevType type) try {
    const auto* const info = interfaceOf<IDeviceExtendedInfo>(device.getHostCommand());
    int32_t id = 0;
    if (!info || info->getModelID(type, id) != DM_RESULT_SUCCESS) return {};
    return id;
} catch (const DevMgrExc&) {
    return {};
}

std::optional<std::string> ownSetId(IHostCommand* command) {
    const auto* const info = interfaceOf<IDeviceExtendedInfo>(command);
    uint16_t parts[4] = {};
    if (!info || info->getSetID(parts[0], parts[1], parts[2], parts[3]) != DM_RESULT_SUCCESS) return {};
    char text[sizeof "ffff.ffff.ffff.ffff"];
    snprintf(text, sizeof text, "%x.%x.%x.%x", parts[0], parts[1], parts[2], parts[3]);
    return text;
}

} // namespace

// --- The client --------------------------------------------------------------------------------------------

std::string GetTenantName(const std::string& url) {
    for (size_t mark = url.find("://"); mark != std::string::npos; mark = url.find("://", mark + 1)) {
        const std::string_view before(url.data(), mark);
        const auto first = url.begin() + static_cast<ptrdiff_t>(mark + 3);
        const auto end =
            std::find_if_not(first, url.end(), [](unsigned char c) { return c < 128 && isalnum(c); });
        const bool isLabel = end != first && end != url.end() && *end == '.';
        if (isLabel && (before.ends_with("http") || before.ends_with("https"))) return {first, end};
    }
    return {};
}

std::string GetClientKey(const std::string& tenantId, const std::wstring& systemId,
                         const std::wstring& userName, bool retBothBitLengthClId) {
    FUNCLOG;
    static std::mutex mutex;
    static std::wstring cache;
    const std::lock_guard lock(mutex);
    const std::wstring tenant = wide(tenantId);
    if (!userName.empty())
        SystemInfo::getClientIdForUser(cache, tenant, userName, systemId, retBothBitLengthClId);
    else if (cache.empty())
        SystemInfo::getClientId(cache, tenant, systemId, retBothBitLengthClId);
    else
        return utf8(cache);
    const std::string key = utf8(cache);
    logClientId(key, retBothBitLengthClId);
    return key;
}

std::string GetClientKey(const std::string& tenantId, const std::wstring& userName,
                         bool retBothBitLengthClId) {
    return GetClientKey(tenantId, L"", userName, retBothBitLengthClId);
}

std::string GetClientId(IConfigurationManager* configManager, const std::wstring& userId,
                        bool retBothBitLengthClId) {
    FUNCLOG;
    if (!configManager) return {};
    std::wstring systemId = wide(getSystemIdFromCfg(configManager));
    if (systemId.empty()) {
        LOG_INFO("systemId not found in either Tessel.config or registry/file. Generating new systemId...");
        systemId = SystemInfo::generateNewSystemIDValue();
        LOG_INFO("Generated new systemId, value: [" + utf8(systemId) + "], writing to config...");
        if (!configManager->SetSystemID(systemId)) {
            LOG_ERROR("Failed to write new systemId to Tessel.config!");
            return {};
        }
        LOG_INFO("Successfully wrote new systemId to Tessel.config.");
    }
    const std::string id =
        GetClientKey(configManager->GetServerInfo().defaultTenantId, systemId, userId, retBothBitLengthClId);
    logClientId(id, retBothBitLengthClId);
    return id;
}

std::string getSystemIdFromCfg(IConfigurationManager* configManager) {
    if (!configManager) return {};
    if (const std::string id = configManager->GetSystemID(); !id.empty()) {
        LOG_INFO("systemId found in Tessel.config, value: [" + id + "]");
        return id;
    }
    LOG_INFO("systemId not found in Tessel.config, checking registry/file...");
    return GetSystemId();
}

std::string GetSystemId() {
    std::wstring id;
    SystemInfo::getSystemId(id);
    return utf8(id);
}

std::string GetOSDisplayName() {
    return factText(SystemInfo::getCurrentUserId);
}

std::string GetUserDomain() {
    return factText(SystemInfo::getDomainName);
}

std::string GetCurrentTimestamp() {
    return std::to_string(SystemInfo::getCurrentTimestamp());
}

std::string GetCurrentTimestampISOFormatted() {
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    tm utc{};
    char seconds[32] = {};
    strftime(seconds, sizeof seconds, "%Y-%m-%dT%H:%M:%S", gmtime_r(&now.tv_sec, &utc));
    char fraction[32] = {};
    if (const long micros = now.tv_nsec / 1000; micros != 0)
        snprintf(fraction, sizeof fraction, ".%06ld", micros);
    return std::string(seconds) + fraction + "Z";
}

// --- Devices -----------------------------------------------------------------------------------------------

IDevice* GetActiveDevice(ISessionManager* sessionManager) {
    FUNCLOG;
    IDevice* device = nullptr;
    if (!sessionManager || sessionManager->getActiveDevice(&device) != SM_RESULT_SUCCESS || !device)
        return nullptr;
    if (device->getProductID() != -1) return device;
    device->Release();
    return nullptr;
}

std::string FixSerialNumber(const std::wstring& serialNumber) {
    std::string digits = utf8(serialNumber);
    std::erase_if(digits, [](unsigned char character) { return !isxdigit(character); });
    return digits;
}

int GetHeadsetType(IHostCommand* command) {
    FUNCLOG;
    auto* const extended = interfaceOf<IHostCommandExt>(command);
    HeadsetType type = HEADSET_TYPE_UNKNOWN;
    if (!extended || extended->getHeadsetType(type) == DM_RESULT_SUCCESS) return type;
    extended->sendVersionRequest();
    const Platform::TimePoint deadline = Platform::now() + 1s;
    DMResult result;
    do {
        Platform::sleepFor(100ms);
        result = extended->getHeadsetType(type);
        if (result != DM_RESULT_SUCCESS) LOG_WARN("Headset Type = " + std::to_string(type));
    } while (result == DM_RESULT_DATA_NOT_AVAILABLE && Platform::now() < deadline);
    return type;
}

std::string GetHeadsetOrHtopType(IHostCommand* command) {
    if (const int type = GetHeadsetType(command); type != 0) return std::to_string(type);
    const auto* const settings = interfaceOf<IDeviceSettingsExt>(command);
    HTopSelectorType selector = HTOP_SELECTOR_NEW;
    if (!settings || settings->getHTopSelector(selector) != DM_RESULT_SUCCESS) return "0";
    if (selector == HTOP_SELECTOR_LEGACY) return HEADSET_TYPE_HTOP_LEGACY;
    return selector == HTOP_SELECTOR_NEW ? HEADSET_TYPE_HTOP_NEW : "0";
}

std::string GetModelId(const DeviceDecorator& device) {
    const int32_t productId = device.device()->getProductID();
    if (isIn(ProductSet::kModelIsProduct, productId)) return Converter::ConvertToHexFormattedStr(productId);
    return Converter::ConvertToHexFormattedStr(modelIdOf(device, DEVICE_TYPE_BASE).value_or(productId));
}

std::string GetModelId(IConnectedDevice* device) {
    if (!device) return {};
    unsigned short id = 0;
    return Converter::ConvertToHexFormattedStr(
        device->getModelID(id) == DM_RESULT_SUCCESS ? id : device->getProductID());
}

int GetHeadsetModelId(const DeviceDecorator& device) {
    return modelIdOf(device, DEVICE_TYPE_HEADSET).value_or(-1);
}

std::wstring GetSerialNumber(IConnectedDevice* device) {
    constexpr uint32_t kDigits = 32;
    unsigned char bytes[200] = {};
    if (!device || device->getSerialNumber(bytes, sizeof bytes) != DM_RESULT_SUCCESS) return {};
    return bcdtowstr(bytes, kDigits);
}

std::string GetFirmwareVersion(IHostCommand* command, VersionType type) {
    if (!command) return {};
    if (type == VERSION_TYPE_REMOTE) Platform::sleepFor(300ms);
    wchar_t version[25] = {};
    if (command->getVersion(type, version, std::size(version)) != DM_RESULT_SUCCESS) return {};
    return utf8(version);
}

std::string GetConnectedHeadsetFWVersion(int productId, IConnectedDeviceProvider* provider) {
    const auto child = provider ? provider->getConnectedDeviceFromPid(productId) : nullptr;
    if (!child || !child->device) return "0";
    wchar_t version[200] = {};
    if (child->device->getVersion(VERSION_TYPE_USB, version, std::size(version)) != DM_RESULT_SUCCESS)
        return {};
    return utf8(version);
}

std::string GetConnectedHeadsetFWVersionFromOriginDevice(int originProductId,
                                                         IConnectedDeviceProvider* provider) {
    if (!provider) return "0";
    const std::vector<int32_t> children = provider->getListOfConnectedDevices(originProductId);
    return children.empty() ? "0" : GetConnectedHeadsetFWVersion(children.front(), provider);
}

std::string MakeSetId(IHostCommand* command, int productId) {
    FUNCLOG;
    if (const std::optional<std::string> own = ownSetId(command)) {
        LOG_INFO("SetID successfully read.");
        return *own;
    }
    const std::string usb = GetFirmwareVersion(command, VERSION_TYPE_USB);
    const std::string base = GetFirmwareVersion(command, VERSION_TYPE_BASE);
    const std::string remote = GetFirmwareVersion(command, VERSION_TYPE_REMOTE);
    const std::string tuning = GetFirmwareVersion(command, VERSION_TYPE_TUNING);
    std::string setId = usb;
    if (!base.empty() && base != usb) setId += "." + base;
    // The headset behind an adapter is a product of its own.
    if (!remote.empty() && remote != "0" && !isIn(ProductSet::kBluetoothAdapters, productId))
        setId += "." + remote;
    if (!tuning.empty()) setId += "." + tuning;
    return setId;
}

std::vector<std::string> MakeFeaturesSupported(IHostCommand* command, int) {
    if (!ownSetId(command)) return {};
    LOG_INFO("SetID supported.");
    return {"setid"};
}

// --- Services ----------------------------------------------------------------------------------------------

ILDAPProvider* GetLDAPProvider(AbstractLDAPProviderFactory* factory, IConfigurationManager* configManager,
                               std::function<bool()> giveUp) {
    if (!factory || !configManager) return nullptr;
    const LDAPInfo info = configManager->GetLDAPInfo();
    return factory->createLDAPProvider(
        {.host = wide(info.server),
         .port = static_cast<uint32_t>(info.port),
         .globalCatalogPort = info.ssl ? kSecureGlobalCatalogPort : kGlobalCatalogPort,
         .version = info.version,
         .secure = info.ssl,
         .directoryType = info.mode == "AD" ? 0 : 1,
         .giveUp = std::move(giveUp)});
}

std::vector<std::string> GetRequestHeaders(IConfigurationManager* configManager) {
    if (!configManager) return {};
    return GetRequestHeaders(configManager->GetAuthInfo().authToken);
}

std::vector<std::string> GetRequestHeaders(const std::string& accessToken) {
    return {"Authorization: Bearer " + accessToken, "Cache-Control: no-cache"};
}

std::string GetActiveCallId(ISessionManager* sessionManager, IConfigurationManager* configManager) {
    FUNCLOG;
    if (!sessionManager || !configManager) return "0";
    ICallManagerState* snapshot = nullptr;
    const SMResult result = sessionManager->getCallManagerState(&snapshot);
    const std::unique_ptr<ICallManagerState, IDisposableDeleter> state(snapshot);
    ICallInfoGroup* calls = nullptr;
    if (result != SM_RESULT_SUCCESS || !state || !state->getCalls(&calls) || !calls) return "0";
    for (uint32_t index = 0; index < calls->numCalls(); ++index) {
        ICallInfo* const call = calls->getCall(index);
        if (call && call->isActive() && call->getCallId() != 0)
            return GetClientKey(configManager->GetServerInfo().defaultTenantId, L"", false) +
                   std::to_string(call->getCallId());
    }
    return "0";
}

int64_t GetPollDelay(IConfigurationManager* configManager) {
    return configManager ? std::max<int64_t>(configManager->GetUserPreferences().pollDelay.value, 1) : 1;
}

void DeviceManagerDetacher::Detach(IDeviceManager* manager, IDeviceManagerCallback* callback) {
    if (manager && callback) m_threads.emplace_back([=] { manager->unregisterCallback(callback); });
}

} // namespace CloudCommon
