#include "Platform/Machine.h"

#include <glib.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <memory>
#include <sstream>
#include <string_view>

namespace Platform {
namespace {

namespace fs = std::filesystem;

std::string trimmed(const std::string& text) {
    constexpr char kBlanks[] = " \t\r\n";
    const size_t begin = text.find_first_not_of(kBlanks);
    return begin == std::string::npos ? std::string()
                                      : text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin);
}

std::string firstLine(const fs::path& file) {
    std::ifstream stream(file);
    std::string line;
    std::getline(stream, line);
    return trimmed(line);
}

/// What follows the first `key` at the beginning of a line.
std::string lineAfter(const fs::path& file, std::string_view key) {
    std::ifstream stream(file);
    for (std::string line; std::getline(stream, line);) {
        if (line.starts_with(key)) return trimmed(line.substr(key.size()));
    }
    return {};
}

std::string taken(char* text) {
    const std::unique_ptr<char, decltype(&g_free)> owner(text, &g_free);
    return text ? text : "";
}

utsname systemNames() {
    utsname names{};
    uname(&names);
    return names;
}

std::string environment(const char* name) {
    const char* const value = std::getenv(name);
    return value ? value : "";
}

/// Returns the first of the locale variables that is set, in the C library's order of precedence.
std::string localeName() {
    for (const char* const name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const std::string value = environment(name);
        if (!value.empty()) return value;
    }
    return {};
}

/// Takes the language and the country out of a name such as "de_AT.UTF-8@euro".
Locale parseLocale(const std::string& name) {
    const std::string plain = name.substr(0, name.find_first_of(".@"));
    const size_t separator = plain.find('_');
    if (separator == std::string::npos) return {plain, ""};
    return {plain.substr(0, separator), plain.substr(separator + 1)};
}

} // namespace

std::string hostName() {
    return systemNames().nodename;
}

std::string architecture() {
    return systemNames().machine;
}

std::string dnsDomain(const fs::path& root) {
    std::ifstream configuration(root / "etc/resolv.conf");
    std::string domain;
    for (std::string line; std::getline(configuration, line);) {
        std::istringstream words(line);
        std::string key, value;
        // Of several such lines the last one counts.
        if (words >> key >> value && (key == "domain" || key == "search")) domain = value;
    }
    return domain == "." ? "" : domain;
}

std::string processorBrand(const fs::path& root) {
    const std::string value = lineAfter(root / "proc/cpuinfo", "model name");
    return value.starts_with(':') ? trimmed(value.substr(1)) : value;
}

std::string machineModel(const fs::path& root) {
    return firstLine(root / "sys/class/dmi/id/product_name");
}

std::string serialNumber(const fs::path& root) {
    for (const char* const file : {"sys/class/dmi/id/product_serial", "etc/machine-id"}) {
        std::string serial = firstLine(root / file);
        if (!serial.empty()) return serial;
    }
    return hostName();
}

std::string operatingSystem() {
    return taken(g_get_os_info(G_OS_INFO_KEY_PRETTY_NAME));
}

int64_t bootTime(const fs::path& root) {
    return std::strtoll(lineAfter(root / "proc/stat", "btime ").c_str(), nullptr, 10);
}

std::string timeZoneName() {
    const std::unique_ptr<GTimeZone, decltype(&g_time_zone_unref)> zone(g_time_zone_new_local(),
                                                                        &g_time_zone_unref);
    return g_time_zone_get_identifier(zone.get());
}

std::tm localTime(std::time_t seconds) {
    tzset(); // localtime_r stays with the zone that it found first
    std::tm local{};
    localtime_r(&seconds, &local);
    return local;
}

Locale userLocale() {
    const std::string name = localeName();
    Locale locale = parseLocale(name);
    // The untranslated texts are American.
    if (locale.language.empty() || locale.language == "C" || locale.language == "POSIX") return {"en", "US"};
    const std::string preferred = environment("LANGUAGE");
    if (!preferred.empty() && preferred.front() != ':')
        locale.language = parseLocale(preferred.substr(0, preferred.find(':'))).language;
    return locale;
}

} // namespace Platform
