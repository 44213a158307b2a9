#include "Base/TypeConverter.h"
#include "Plugins/Services/Foxglove/CDeviceInfo.h"
#include "Plugins/Services/Foxglove/CPluginInterface.h"
#include "Plugins/Services/Foxglove/Services.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>

namespace {

[[noreturn]] void failWithoutDevice() {
    failRequest(CRestError::REST_ERROR_ARGUMENT, "There are no supported devices");
}

DevicePtr findDevice() {
    DevicePtr device = plugin().findActiveDevice();
    if (!device) failWithoutDevice();
    return device;
}

std::shared_ptr<CDeviceContainer> findDeviceSession(const Http::Request& request) {
    auto container = findSession(request);
    if (!plugin().hasActiveDevice()) failWithoutDevice();
    return container;
}

TextSerializablePtr handleAttach(const Http::Request& request) {
    if (request.parameter("uid").empty()) failRequest(CRestError::REST_ERROR_SESSION, "Empty device uid");
    const std::wstring id = plugin().internalAttach();
    if (id.empty()) failRequest(CRestError::REST_ERROR_ARGUMENT, "Session is not created");
    return makeResponse(REST_TYPE_SESSION_HASH, id, "Session ID");
}

TextSerializablePtr handleRelease(const Http::Request& request) {
    const std::wstring id = wideParameter(request, "sess");
    if (id.empty()) failRequest(CRestError::REST_ERROR_SESSION, "Empty session id");
    if (!plugin().internalRelease(id))
        failRequest(CRestError::REST_ERROR_ARGUMENT, "Session is not released");
    return makeResponse(REST_TYPE_BOOL, true, "Session is released successfully");
}

TextSerializablePtr handleInfo(const Http::Request&) {
    return makeResponse(REST_TYPE_DEVICE_INFO,
                        TextSerializablePtr(std::make_shared<CDeviceInfo>(*findDevice())),
                        "Active Device Info");
}

/// With a mask of 0 the session's registry chooses the kinds.
TextSerializablePtr takeEvents(const Http::Request& request, int mask) {
    const auto container = findDeviceSession(request);
    container->touch();
    return makeResponse(REST_TYPE_DEVICE_EVENT_ARRAY,
                        container->takeEvents(mask ? mask : container->getRegistry()), "Device Events");
}

TextSerializablePtr handleEvents(const Http::Request& request) {
    return takeEvents(request, std::atoi(request.parameter("queue").c_str()));
}
TextSerializablePtr handleHeadsetEvents(const Http::Request& request) {
    return takeEvents(request, EVENT_HEADSET_STATE | EVENT_HEADSET_BUTTON);
}
TextSerializablePtr handleBaseEvents(const Http::Request& request) {
    return takeEvents(request, EVENT_BASE_STATE | EVENT_BASE_BUTTON);
}
TextSerializablePtr handleATDEvents(const Http::Request& request) {
    return takeEvents(request, EVENT_ATD_STATE);
}

/// The listener keeps its device alive.
std::shared_ptr<IDeviceListener> findListener() {
    const DevicePtr device = findDevice();
    IDeviceListener* listener = nullptr;
    if (device->getDeviceListener(&listener) != DM_RESULT_SUCCESS || !listener)
        failRequest(CRestError::REST_ERROR_COMMAND,
                    "Internal Error(DeviceListener): Cannot get access to Device Listener");
    return {device, listener};
}

TextSerializablePtr handleRing(const Http::Request& request) {
    const bool isDone = findListener()->ring(isTrue(request.parameter("enabled"))) == DM_RESULT_SUCCESS;
    return makeResponse(REST_TYPE_BOOL, isDone, "Ring");
}

AudioState convertToAudioState(const std::string& text) {
    constexpr const char* kNames[] = {"",          "MonoOn",     "MonoOff",     "StereoOn",
                                      "StereoOff", "MonoOnWait", "StereoOnWait"};
    const auto found = std::find(std::begin(kNames), std::end(kNames), text);
    return found == std::end(kNames) ? AUDIO_STATE_UNKNOWN
                                     : static_cast<AudioState>(found - std::begin(kNames));
}

/// `what` names the command in the error texts.
void checkResult(int result, const std::string& what) {
    if (result == DM_RESULT_NOT_SUPPORTED)
        failRequest(CRestError::REST_ERROR_COMMAND, what + ": device not supported", result);
    if (result != DM_RESULT_SUCCESS)
        failRequest(CRestError::REST_ERROR_COMMAND, what + " returned error code: " + std::to_string(result),
                    result);
}

TextSerializablePtr handleAudioState(const Http::Request& request) {
    const int result = findListener()->setAudioState(convertToAudioState(request.parameter("state")));
    checkResult(result, "Executing Audio State command");
    return makeResponse(REST_TYPE_BOOL, true, "Audio State");
}

TextSerializablePtr handleATDMobileCallerId(const Http::Request& request) {
    return makeResponse(REST_TYPE_STRING, findDeviceSession(request)->GetATDCallerId(),
                        "ATD Mobile Caller ID");
}

TextSerializablePtr switchReports(const Http::Request& request, const std::string& name,
                                  int (CDeviceContainer::*change)(bool)) {
    const auto container = findDeviceSession(request);
    const std::string enabled = request.parameter("enabled");
    const bool on = isTrue(enabled);
    if (!on && strcasecmp(enabled.c_str(), "false") != 0)
        failRequest(CRestError::REST_ERROR_COMMAND, name + " enabled/disabled: Invalid parameter", -1);
    checkResult(((*container).*change)(on), name + " Enabled/Disabled");
    return makeResponse(REST_TYPE_STRING, "Supported: " + name + (on ? " Enabled" : " Disabled"),
                        "Proximity Configuration");
}

TextSerializablePtr handleProximity(const Http::Request& request) {
    return switchReports(request, "Proximity", &CDeviceContainer::registerForProximity);
}
TextSerializablePtr handleAudioIntelligence(const Http::Request& request) {
    return switchReports(request, "audioIntelligence", &CDeviceContainer::registerForAudioIntelligence);
}

} // namespace

std::shared_ptr<CDeviceContainer> findSession(const Http::Request& request) {
    const std::wstring id = wideParameter(request, "sess");
    if (id.empty()) failRequest(CRestError::REST_ERROR_SESSION, "Empty session id");
    if (auto container = plugin().getDeviceContainerBySession(id)) return container;
    failRequest(CRestError::REST_ERROR_SESSION, "Invalid session id");
}

// clang-format off
CDeviceServicesHandler::CDeviceServicesHandler(const std::string& basePath)
    : CWebServiceHandler(basePath + "/DeviceServices", {
          {"Attach",            "Attach",                    handleAttach},
          {"Release",           "Release",                   handleRelease},
          {"Info",              "Device Info",               handleInfo},
          {"Events",            "Events",                    handleEvents},
          {"HeadsetEvents",     "Events",                    handleHeadsetEvents},
          {"BaseEvents",        "Events",                    handleBaseEvents},
          {"ATDEvents",         "Events",                    handleATDEvents},
          {"Ring",              "Ring",                      handleRing},
          {"AudioState",        "Audio State",               handleAudioState},
          {"ATDMobileCallerId", "ATD Mobile Caller Id",      handleATDMobileCallerId},
          {"Proximity",         "Proximity Configuration",   handleProximity},
          {"AudioIntelligence", "audioIntelligence reports", handleAudioIntelligence},
      }) {}
// clang-format on
