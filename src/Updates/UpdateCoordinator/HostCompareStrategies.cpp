#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IPeripheralDevice.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Api/Devices/VersionKinds.h"
#include "Base/TypeConverter.h"
#include "Base/VersionComparator.h"
#include "Portico/Clock.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/UpdateCoordinator/FWCompareStrategies.h"
#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

using namespace std::chrono_literals;
using UpdateCoordinatorUtils::hexstr_to_int;

namespace {

using Result = IFWCompareStrategy::FWCompareResult;

constexpr uint16_t kDefaultLanguage = 0x409;

struct ComponentKind {
    std::string_view type;
    VersionType version;
    bool isForOneHeadset;
};

// clang-format off
constexpr ComponentKind kComponentKinds[] = {
    {"usb",    VERSION_TYPE_USB,       false},
    {"dcx",    VERSION_TYPE_USB,       false},
    {"base",   VERSION_TYPE_BASE,      false},
    {"bc5",    VERSION_TYPE_BLUETOOTH, false},
    {"bc05",   VERSION_TYPE_BLUETOOTH, false},
    {"hs",     VERSION_TYPE_REMOTE,    true},
    {"tuning", VERSION_TYPE_TUNING,    true},
    {"pic",    kPicVersion,            false},
};
// clang-format on

/// Keeps a device signed on, which makes it report its versions. Throws DevMgrExc without a host command.
class SignedOnDevice {
public:
    explicit SignedOnDevice(const DeviceDecorator& device) : m_command(*device.getHostCommand()) {
        device.device()->attach();
        m_command.registerCommand(REGISTRATION_ATTACH);
        Platform::sleepFor(1s);
    }
    ~SignedOnDevice() { m_command.registerCommand(REGISTRATION_DETACH); }
    SignedOnDevice(const SignedOnDevice&) = delete;

    std::string get_version(VersionType kind) const {
        wchar_t text[32] = {};
        if (m_command.getVersion(kind, text, std::size(text)) != DM_RESULT_SUCCESS) return {};
        return utf8(text);
    }

    int32_t headsetType() const {
        HeadsetType type = HEADSET_TYPE_UNKNOWN;
        if (const auto* const extended = interfaceOf<IHostCommandExt>(&m_command))
            extended->getHeadsetType(type);
        return type;
    }

    uint16_t language() const {
        auto* const settings = interfaceOf<IDeviceSettingsExt>(&m_command);
        uint16_t id = 0;
        return settings && settings->getLanguage(id) == DM_RESULT_SUCCESS ? id : kDefaultLanguage;
    }

private:
    IHostCommand& m_command;
};

int compareAndLog(const FWUComponent& component, const std::string& current) {
    LOG_DEBUG("version = %s", current.c_str());
    LOG_DEBUG("f.version = %s", component.version.c_str());
    const int result = VersionComparator::compare(component.version, current, false);
    LOG_DEBUG("local_result = %d", result);
    return result;
}

bool suitsLanguage(const FWUComponent& component, uint16_t language) {
    return component.languageId.empty() ||
           static_cast<uint16_t>(strtol(component.languageId.c_str(), nullptr, 10)) == language;
}

/// A headset that is away has the version "0", and so has a Bluetooth chip that has not told its own.
bool isKnown(VersionType kind, const std::string& version) {
    const bool isZeroUnknown = kind == VERSION_TYPE_REMOTE || kind == VERSION_TYPE_BLUETOOTH;
    return !version.empty() && !(isZeroUnknown && version == "0");
}

/// Joins the USB version and those of the base and the headset where they add something.
std::string joinVersions(std::map<VersionType, std::string>& versions) {
    std::string text = versions[VERSION_TYPE_USB];
    if (const std::string& base = versions[VERSION_TYPE_BASE]; !base.empty() && base != text)
        text += "_" + base;
    if (const std::string& headset = versions[VERSION_TYPE_REMOTE]; isKnown(VERSION_TYPE_REMOTE, headset))
        text += "_" + headset;
    return text;
}

Result compareComponents(const SignedOnDevice& device, const FWUResponsePayload& offer) {
    const int32_t headsetType = device.headsetType();
    const uint16_t language = device.language();
    std::map<VersionType, std::string> versions;
    int result = -1;
    for (const FWUComponent& component : offer.components) {
        const auto kind = std::ranges::find(kComponentKinds, component.type, &ComponentKind::type);
        if (kind == std::end(kComponentKinds) || !suitsLanguage(component, language)) continue;
        if (kind->isForOneHeadset && component.headsetId != headsetType) continue;
        const std::string& current = versions[kind->version] = device.get_version(kind->version);
        if (isKnown(kind->version, current)) result = std::max(result, compareAndLog(component, current));
    }
    return {toCompareResult(result), joinVersions(versions)};
}

/// Returns the version of the KVA6xx adapter behind which this product sits, or nothing when it sits behind
/// none.
std::optional<uint32_t> adapterVersionThrough(eProductID productId) try {
    const OwnedDeviceDecorator device(productId);
    device.device()->attach();
    const auto* const peripheral = interfaceOf<IPeripheralDevice>(device.getHostCommand());
    uint32_t adapter = 0, version = 0;
    if (!peripheral || peripheral->getHostDeviceProductId(adapter) != DM_RESULT_SUCCESS ||
        adapter != ProductId::kKVA6xx)
        return {};
    peripheral->getHostDeviceVersion(VERSION_TYPE_USB, version);
    return version;
} catch (const DevMgrExc& error) {
    LOG_ERROR("%s", error.what());
    return {};
}

Result compareHiddenAdapter(const FWUResponsePayload& offer) {
    for (const eProductID productId : productIdsOf(ProductSet::kHostReporting)) {
        const std::optional<uint32_t> version = adapterVersionThrough(productId);
        if (!version) continue;
        const std::string current = std::to_string(*version);
        int result = -1;
        for (const FWUComponent& component : offer.components)
            result = std::max(result, compareAndLog(component, current));
        return {toCompareResult(result), current};
    }
    return {IFWCompareStrategy::CR_SAME, "0"};
}

/// Throws when the device has no host command, or a language id is no number.
Result compareKip(const DeviceDecorator& headsetOrBase, const FWUResponsePayload& offer) {
    const SignedOnDevice device(headsetOrBase);
    const std::string headset = device.get_version(VERSION_TYPE_REMOTE);
    const std::string prompts = device.get_version(kLanguageVersion);
    const std::string tuning = device.get_version(VERSION_TYPE_TUNING);
    const uint16_t language = device.language();
    int result = -1;
    for (const FWUComponent& component : offer.components) {
        const auto compareWith = [&](const std::string& current) {
            result = std::max(result, VersionComparator::compare(component.version, current, false));
        };
        if (component.type == "hs") compareWith(headset);
        if (component.type == "tuning") compareWith(tuning);
        if (component.type == "lang" && std::stoi(component.languageId) == language) compareWith(prompts);
    }
    return {toCompareResult(result), headset + "_" + tuning + "_" + prompts};
}

} // namespace

Result StandardCompare::CheckVersion(const FWUResponsePayload& offer) const {
    FUNCLOG;
    const eProductID productId = hexstr_to_int(offer.productId);
    try {
        const OwnedDeviceDecorator device(productId);
        return compareComponents(SignedOnDevice(device), offer);
    } catch (const DevMgrExc& error) {
        LOG_ERROR("%s", error.what());
    }
    return productId == ProductId::kKVA6xx ? compareHiddenAdapter(offer) : Result{CR_SAME, "0"};
}

Result SetIdCompare::CheckVersion(const FWUResponsePayload& offer) const try {
    FUNCLOG;
    const eProductID productId = hexstr_to_int(offer.productId);
    const OwnedDeviceDecorator device(productId);
    const std::string setId = CloudCommon::MakeSetId(device.getHostCommand(), productId);
    return {toCompareResult(VersionComparator::compare(offer.version, setId, true)), setId};
} catch (const DevMgrExc& error) {
    LOG_ERROR("%s", error.what());
    return {CR_SAME, "0"};
}

Result KipFWVersionCompare::CheckVersion(const FWUResponsePayload& offer) const {
    FUNCLOG;
    const eProductID productId = hexstr_to_int(offer.productId);
    try {
        return compareKip(OwnedDeviceDecorator(productId), offer);
    } catch (const std::exception&) {
        LOG_DEBUG("Kip device not found (as connected directly to USB). Checking Naiadra base..");
    }
    const std::span<const ProductRange> bases = ProductSet::basesOf(productId);
    if (bases.empty()) {
        LOG_WARN("Could not retrieve Kip FW version - unknown Kip pid");
        return {CR_ERROR, ""};
    }
    for (const eProductID baseId : productIdsOf(bases)) {
        try {
            const OwnedDeviceDecorator base(baseId);
            LOG_INFO("Found device with PID %x", baseId);
            return compareKip(base, offer);
        } catch (const std::exception&) {
            LOG_INFO("Could not find device with PID %x", baseId);
        }
    }
    return {CR_ERROR, ""};
}
