#include "Base/Tokenizer.h"
#include "Base/Trace.h"
#include "Updates/UpdateCoordinator/FWCompareStrategies.h"
#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"
#include "Updates/UpdateCoordinator/WQCommandWrapper.h"

#include <algorithm>
#include <memory>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

using UpdateCoordinatorUtils::hexstr_to_int;

namespace {

using Result = IFWCompareStrategy::FWCompareResult;
using Verdict = IFWCompareStrategy::eCompareResult;
using Components = std::vector<FWUComponent>;
using enum IFWCompareStrategy::eCompareResult;

// clang-format off
/// The component types and their versions, in the order in which they are compared.
constexpr std::pair<std::string_view, VersionType> typeMap[] = {
    {"usb",    VERSION_TYPE_USB},
    {"base",   VERSION_TYPE_BASE},
    {"bt",     VERSION_TYPE_BLUETOOTH},
    {"hs",     VERSION_TYPE_BASE},
    {"hslang", VERSION_TYPE_BASE},
};
// clang-format on

Verdict verdictOf(int64_t offered, int64_t current) {
    if (offered == current) return CR_SAME;
    return offered > current ? CR_NEWER : CR_OLDER;
}

uint32_t unsignedVersionOf(const FWUComponent& component) {
    uint32_t version = 0;
    std::istringstream(component.version) >> std::hex >> version;
    return version;
}

const FWUComponent* firstOf(const Components& components, std::string_view type) {
    const auto found = std::ranges::find(components, type, &FWUComponent::type);
    return found == components.end() ? nullptr : &*found;
}

/// Returns the first verdict other than CR_SAME that `judge` gives for a component of the type.
template <typename Judge>
Verdict firstDifference(const Components& components, std::string_view type, Judge judge) {
    for (const FWUComponent& component : components)
        if (const Verdict verdict = component.type == type ? judge(component) : CR_SAME) return verdict;
    return CR_SAME;
}

std::unique_ptr<WQCommandWrapper> openDevice(const FWUResponsePayload& offer) {
    auto device = WQCommandWrapper::create(hexstr_to_int(offer.productId));
    if (!device) LOG_ERROR("ERROR in WQCommandWrapper initialization, assuming that received FW is new.");
    return device;
}

// --- The phases of ComponentCompare ------------------------------------------------------------------------

Verdict versionsCompare(WQCommandWrapper& device, const Components& components) {
    for (const auto& [type, kind] : typeMap) {
        const FWUComponent* const component = firstOf(components, type);
        if (!component) continue;
        const int32_t current = hexstr_to_int(device.GetVersion(kind));
        if (current == 0) continue;
        if (const Verdict verdict = verdictOf(hexstr_to_int(component->version), current)) return verdict;
    }
    return CR_SAME;
}

Verdict packageCompare(WQCommandWrapper& device, const Components& components, std::string_view type,
                       uint8_t package) {
    return firstDifference(components, type, [&](const FWUComponent& component) {
        uint16_t current = 0;
        if (device.getBootloaderOrTuningVersion(current, package) != DM_RESULT_SUCCESS) return CR_SAME;
        return verdictOf(static_cast<uint16_t>(unsignedVersionOf(component)), current);
    });
}

Verdict bootloaderCompare(WQCommandWrapper& device, const Components& components) {
    return packageCompare(device, components, "bootloader", WQCommandWrapper::kBootloader);
}

Verdict tuningPackageCompare(WQCommandWrapper& device, const Components& components) {
    return packageCompare(device, components, "tuningpackage", WQCommandWrapper::kTuningPackage);
}

Verdict langCompare(WQCommandWrapper& device, const Components& components) {
    return firstDifference(components, "lang", [&](const FWUComponent& component) {
        const auto language = static_cast<uint16_t>(strtol(component.languageId.c_str(), nullptr, 10));
        unsigned int current = 0;
        if (device.GetLangVersion(language, current) != DM_RESULT_SUCCESS) return CR_SAME;
        return verdictOf(unsignedVersionOf(component), current);
    });
}

/// The device's text has one part for each tuning, in the order of the components.
Verdict tuningCompare(WQCommandWrapper& device, const Components& components) {
    if (!firstOf(components, "tuning")) return CR_SAME;
    const std::vector<std::string> parts = Tokenize(device.GetVersion(VERSION_TYPE_TUNING), ".");
    auto part = parts.begin();
    const Verdict verdict = firstDifference(components, "tuning", [&](const FWUComponent& component) {
        if (part == parts.end()) return CR_NEWER;
        return verdictOf(hexstr_to_int(component.version), hexstr_to_int(*part++));
    });
    return verdict == CR_SAME && part != parts.end() ? CR_OLDER : verdict;
}

// --- Bluetooth products ------------------------------------------------------------------------------------

Result bluetoothCompare(WQCommandWrapper* device, const Components& components) {
    if (!device) return {CR_ERROR, "0"};
    const std::string text = device->GetVersion(VERSION_TYPE_USB);
    const int32_t current = hexstr_to_int(text);
    if (current == 0) {
        LOG_ERROR("Can't read version from device, assume received FW is new.");
        return {CR_ERROR, "0"};
    }
    LOG_INFO("Device reports USB version: %d", current);
    const FWUComponent* const component = firstOf(components, "bt");
    return {component ? verdictOf(hexstr_to_int(component->version), current) : CR_SAME, text};
}

Verdict currentLanguageCompare(WQCommandWrapper& device, const Components& components) {
    uint16_t language = 0;
    if (device.getLanguage(language) != DM_RESULT_SUCCESS) {
        LOG_ERROR("Can't read language id from device, assume received FW is new.");
        return CR_NEWER;
    }
    LOG_INFO("Device language is: %d", language);
    unsigned int current = 0;
    if (device.GetLangVersion(language, current) != DM_RESULT_SUCCESS) {
        LOG_ERROR("Can't read language version from device, assume received FW is new.");
        return CR_NEWER;
    }
    LOG_INFO("Device language version is: %u", current);
    for (const FWUComponent& component : components)
        if (component.type == "lang" && component.languageId == std::to_string(language))
            return verdictOf(unsignedVersionOf(component), current);
    return CR_SAME;
}

} // namespace

Result ComponentCompare::CheckVersion(const FWUResponsePayload& offer) const {
    FUNCLOG;
    const auto device = openDevice(offer);
    if (!device) return {CR_ERROR, "0"};
    const std::string current = device->GetVersion(VERSION_TYPE_USB);
    for (const auto phase :
         {versionsCompare, bootloaderCompare, tuningPackageCompare, langCompare, tuningCompare})
        if (const Verdict verdict = phase(*device, offer.components)) return {verdict, current};
    return {CR_SAME, current};
}

Result GlimraCompare::CheckVersion(const FWUResponsePayload& offer) const {
    FUNCLOG;
    const auto device = openDevice(offer);
    Result answer = bluetoothCompare(device.get(), offer.components);
    if (answer.result == CR_SAME) answer.result = currentLanguageCompare(*device, offer.components);
    return answer;
}

Result UloCompare::CheckVersion(const FWUResponsePayload& offer) const {
    FUNCLOG;
    return bluetoothCompare(openDevice(offer).get(), offer.components);
}
