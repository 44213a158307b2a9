#pragma once

#include <cstdint>
#include <string>

namespace Corvex {

/// Which default sound device is meant.
enum AudioMixerRoute : int32_t { AudioMixerInput = 0, AudioMixerOutput = 1 };

/// The id of the default device, 0 when there is none.
uint32_t getDefaultDevice(AudioMixerRoute route);

/// Facts about the machine, the user and the installed software. Every call asks the system anew and may come
/// from any thread. Output arguments stay as they were when a call returns false.
class SystemInfo {
public:
    // User.
    static bool getCurrentUserId(std::wstring& user);
    static bool getUserSAMName(std::wstring& user);
    /// Gets the machine's DNS domain. Returns false when it has none.
    static bool getUserDomainName(std::wstring& domain);
    static bool getDomainName(std::wstring& domain);
    static bool isUserAdmin();

    // Machine and operating system.
    static bool getComputerName(std::wstring& name);
    static bool getComputerSystemInfo(std::wstring& model, std::wstring& machine);
    /// The processor's brand without marks and model numbers: "Intel Core i7".
    static bool getProcessorInfo(std::wstring& brand);
    static bool getOSInfo(std::wstring& name, std::wstring& version);
    /// Returns 3 on x86-64 and 2 on any other processor.
    static int getOSArch();
    static int getPlatform();
    static int getInstallerType();
    static bool getUACEnabled();
    static void getWmiProviderVersion(std::string& version, const std::string& fallback);
    /// Takes the extension without its dot.
    static bool isLibraryExtension(const std::string& extension);
    static bool isExecutableExtension(const std::string& extension);

    // Network, Bluetooth and audio.
    static bool getIpAddress(std::wstring& address);
    static bool getWirelessConnected();
    static bool getBluetoothEnabled();
    /// Stores the maker of the built-in sound card, or "Apple Inc." when that cannot be read. Always returns
    /// true.
    static bool getSoundCardInfo(std::wstring& maker);
    /// Returns false when either name cannot be read; `output` may have been written by then.
    static bool getDefaultAudioDevices(std::wstring& output, std::wstring& input);

    // The versions of the program. Each getter stores `fallback` when the program carries none.
    static int getTesselVersion(std::string& version, const std::string& fallback);
    static int getTesselDisplayVersion(std::string& version, const std::string& fallback);

    // Time and locale.
    /// Local time: "2024-03-09T08:05:07.042".
    static std::wstring getDateTime();
    /// Returns the local time with its offset from UTC: "2024-03-09T08:05:07.042+0100".
    static std::wstring getDateTimeTZ();
    /// Returns the offset from UTC in minutes, which is positive east of Greenwich.
    static int getCurrentTZBias();
    /// Returns a name such as "Europe/Berlin".
    static std::wstring getDisplayTimezone();
    static std::wstring getTimeFormat();
    /// Returns the supported locale nearest to the user's, such as "en-US", or an empty text when there is
    /// none.
    static std::wstring getLocale();
    /// The Windows code of the user's locale, 0 when it has none.
    static uint32_t getLocaleID();
    /// Milliseconds since 1970-01-01 UTC.
    static int64_t getCurrentTimestamp();
    static bool getLastBootUpTime(int64_t& timestamp);

    // The numbers by which the cloud knows this machine and its users. The `flag` argument has no effect.
    /// Pass an empty `id`. The id is made once per user and program, and stored. `id` stays empty when
    /// storing fails.
    static void getSystemId(std::wstring& id);
    static std::wstring generateNewSystemIDValue();
    /// These leave `id` as it was, and log an error, when the system id is empty.
    static void getClientId(std::wstring& id, const std::wstring& text, const std::wstring& systemId,
                            bool flag);
    static void getClientId(std::wstring& id, const std::wstring& text, bool flag);
    static void getClientIdForUser(std::wstring& id, const std::wstring& text, const std::wstring& user,
                                   const std::wstring& systemId, bool flag);
    static void getClientIdForUser(std::wstring& id, const std::wstring& text, const std::wstring& user,
                                   bool flag);
};

} // namespace Corvex
