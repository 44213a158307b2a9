#include "DeviceManager/Families/Ostrel/Vt6HostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "DeviceManager/Common/VersionText.h"
#include "Portico/Clock.h"

#include <chrono>
#include <iterator>
#include <string>

using namespace std::chrono_literals;

std::wstring Vt6HostCommand::storedBaseVersion() const {
    wchar_t text[20] = {};
    uint32_t length = std::size(text);
    return getBaseVersion(text, length) == DM_RESULT_SUCCESS ? text : L"";
}

std::wstring Vt6HostCommand::awaitBaseVersion() const {
    constexpr int kRequests = 3, kPolls = 5;
    // This getter is const for its caller, but it has to send the headset a request. Hence the cast.
    auto* const self = const_cast<Vt6HostCommand*>(this);
    std::wstring version = storedBaseVersion();
    for (int request = 0; request < kRequests && version.empty(); ++request) {
        self->sendVersionRequest();
        for (int poll = 0; poll < kPolls && version.empty(); ++poll) {
            Platform::sleepFor(20ms);
            version = storedBaseVersion();
        }
    }
    const bool isUnset = version == L"0.0" || version == L"00.00";
    return isUnset ? L"01.00" : version;
}

DMResult Vt6HostCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    if (type != VERSION_TYPE_BASE) return BaseHostCommand::getVersion(type, text, length);
    const DMResult result = DM_xcptnet([&] { return copyText(awaitBaseVersion(), text, length); });
    return result == DM_RESULT_NOT_SUPPORTED ? BaseHostCommand::getVersion(type, text, length) : result;
}

bool Vt6HostCommand::isSupported(FeatureType feature) const {
    FUNCLOG;
    return feature == FEATURE_TYPE_DFU || BaseHostCommand::isSupported(feature);
}
