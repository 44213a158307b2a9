#pragma once

#include <cstdint>
#include <ctime>
#include <filesystem>
#include <string>

/// Facts that the operating system tells of this machine. Texts are empty when it does not know them.
/// The `root` parameter is the folder that holds /proc, /sys and /etc.
namespace Platform {

std::string hostName();
/// The domain in which unqualified host names are looked up first.
std::string dnsDomain(const std::filesystem::path& root = "/");

/// Returns the name that the processor gives itself: "Intel(R) Core(TM) i7-4770HQ CPU @ 2.20GHz".
std::string processorBrand(const std::filesystem::path& root = "/");
/// The product's name that the maker has stored in the machine.
std::string machineModel(const std::filesystem::path& root = "/");
/// A text that no other machine has: the maker's serial number for those who may read it, otherwise the id of
/// the installed system, otherwise the host name.
std::string serialNumber(const std::filesystem::path& root = "/");
/// Returns a name such as "x86_64" or "aarch64".
std::string architecture();

/// Returns a name such as "Debian GNU/Linux 12 (bookworm)".
std::string operatingSystem();
/// Returns seconds since 1970-01-01 UTC, or 0 when the time is unknown.
int64_t bootTime(const std::filesystem::path& root = "/");

/// Returns a name such as "Europe/Berlin".
std::string timeZoneName();
/// Uses the current time zone, also after the user has changed it.
std::tm localTime(std::time_t seconds);

struct Locale {
    std::string language; // "de"
    std::string country;  // "AT"; may be empty
};
/// Returns the locale of the user's texts and formats, as the environment gives it.
Locale userLocale();

} // namespace Platform
