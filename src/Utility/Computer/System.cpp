#include "Utility/Computer/System.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/ChildProcess.h"
#include "Platform/Inhibition.h"
#include "Platform/Machine.h"
#include "Platform/Users.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <string_view>

namespace Corvex {
namespace {

/// Holds what keeps the display awake: one assertion of the computer's and one of the desktop's.
class MacPowerManagerUtil {
public:
    static MacPowerManagerUtil& instance() {
        static MacPowerManagerUtil manager;
        return manager;
    }

    int32_t DisableSleep() {
        LOG_DEBUG("MacPowerManagerUtil:DisableSleep");
        const std::lock_guard lock(m_mutex);
        if (m_assertion || m_desktopAssertion) return 0;
        constexpr char kProgram[] = "Corvex Atrium", kReason[] = "Corvex Headset updater is performing DFU";
        std::string error;
        m_assertion = Platform::Inhibition::take("idle", kProgram, kReason, error);
        m_desktopAssertion = Platform::DesktopInhibition::take(kProgram, kReason);
        if (m_assertion || m_desktopAssertion) return 0;
        LOG_WARN(
            "The computer cannot be kept awake, since neither the login manager nor the desktop offers it: " +
            error);
        return -1;
    }

    void EnableSleep() {
        LOG_DEBUG("MacPowerManagerUtil:EnableSleep");
        const std::lock_guard lock(m_mutex);
        m_assertion.reset();
        m_desktopAssertion.reset();
    }

private:
    std::mutex m_mutex;
    std::unique_ptr<Platform::Inhibition> m_assertion;
    std::unique_ptr<Platform::DesktopInhibition> m_desktopAssertion;
};

/// Whether the text begins with "scheme:", so that no option or file of ours is ever opened as a link.
bool hasScheme(const std::string& url) {
    const auto isAlphabetic = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    const auto isSchemeCharacter = [&](char c) {
        return isAlphabetic(c) || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.';
    };
    const size_t colon = url.find(':');
    return colon != std::string::npos && colon > 0 && isAlphabetic(url.front()) &&
           std::all_of(url.begin(), url.begin() + static_cast<ptrdiff_t>(colon), isSchemeCharacter);
}

} // namespace

int32_t System::ProhibitSleep() {
    FUNCLOG;
    return MacPowerManagerUtil::instance().DisableSleep();
}

void System::EnableSleep() {
    FUNCLOG;
    MacPowerManagerUtil::instance().EnableSleep();
}

int32_t System::openBrowser(const std::wstring& wideUrl) {
    FUNCLOG;
    constexpr std::string_view kTelephone = "tel:";
    // On a plain desktop the opener becomes the browser itself and only ends with it.
    constexpr std::chrono::seconds kLongestStart{3};

    std::string url = Converter::ConvertToString(wideUrl);
    LOG_DEBUG("System::openBrowser: " + url);
    if (url.starts_with(kTelephone) && url.size() > kTelephone.size() && url[kTelephone.size()] != '+')
        url.insert(kTelephone.size(), 1, '+');
    if (!hasScheme(url)) return 0;
    const auto opener = Platform::ChildProcess::start("xdg-open", {url});
    if (!opener) return 0;
    return !opener->wait(kLongestStart) || opener->exitCode() == 0;
}

std::wstring System::getUserName() {
    FUNCLOG;
    return wide(Platform::userName());
}

std::string System::getHostName() {
    FUNCLOG;
    return Platform::hostName();
}

std::string System::GetErrorMessage(int64_t) {
    FUNCLOG;
    LOG_DEBUG("System::GetErrorMessage NOT IMPLEMENTED FOR MAC");
    return {};
}

bool System::FindSerialPort(std::wstring&, const std::wstring&) {
    FUNCLOG;
    return false;
}

int32_t System::RestartSystem() {
    FUNCLOG;
    return 0;
}

} // namespace Corvex
