#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Updates/UpdateTypes.h"

#include <optional>
#include <set>
#include <string>
#include <vector>

struct DevSettingDataLockable;

/// Takes updates from their sources, on any thread. An update is queued at once or listed as an offer, as its
/// deploy mode says. The records and their texts are read only during the call, and a null text counts as
/// empty.
class IUpdateHandler {
public:
    enum DeployMode : int32_t {
        dmInvalid = 0,
        dmSilent = 1,    ///< queued at once; never listed, and the coordinator's listeners see no progress
        dmAdvertise = 2, ///< listed until somebody starts it
        dmLocal = 3,     ///< listed like dmAdvertise; the update comes from a local file
        dmForced = 4,    ///< listed like dmAdvertise; the page shows it as required
        dmScheduled = 5, ///< handled like dmSilent
    };

    enum FileKind : int32_t { fkOther = 0, fkZip = 1, fkMsi = 2, fkExe = 3 };

    /// What all updates with a package have in common.
    struct ScheduledUpdate {
        DeployMode deployMode = dmInvalid;
        const char* version = nullptr;
        int32_t fileKind = fkOther;
        int64_t size = 0;          ///< of the package in bytes; 0 when it is unknown
        const char* url = nullptr; ///< a web address, a file on a share or a local file
        const char* notesUrl = nullptr;
        const wchar_t* displayName = nullptr;
        const wchar_t* displayNote = nullptr;
        uint64_t notificationInterval = 0; ///< minutes between reminders; 0 for none
        bool allowDecline = false;
        /// The window of an update with dmScheduled.
        const char* scheduleStartDate = nullptr;
        const char* scheduleStartTime = nullptr;
        const char* scheduleEndTime = nullptr;
    };

    struct FWUpdate : ScheduledUpdate {
        uint16_t pid = 0;
        const wchar_t* extraText = nullptr;
        /// False when the device does not need it. It is then listed whatever its mode, but not offered.
        bool isUpdateValid = false;
        bool recovery = false;     ///< the device sits in its bootloader
        int32_t nextComponent = 0; ///< index of the archive's component at which the update starts
        int32_t maxDuration = 0;
        /// Tells which device of the product is meant. Empty for any.
        std::wstring serialNumber = {};
        /// Names the interrupted update that a recovery finishes, and under which it is reported. May be
        /// null.
        const wchar_t* interruptedId = nullptr;
        /// The locale ids of the archive's languages. Nothing while they are not known.
        std::optional<std::set<int32_t>> languageIds = {};
    };

    struct SWUpdate : ScheduledUpdate {
        static constexpr int32_t kDesktopSoftware = 1;
        int32_t kind = 0; ///< all but kDesktopSoftware are ignored
    };

    struct DevSettUpdate {
        DeployMode deployMode = dmInvalid;
        const char* url = nullptr;
        const char* notesPath = nullptr;
        uint16_t pid = 0;
        const char* settingsText = nullptr;
        const char* newPassword = nullptr; ///< is set first, unless it is empty
        uint32_t settingsCount = 0;
        const DevSettingDataLockable* settings = nullptr; ///< in the order in which they are written
        /// Tells which device of the product is meant. Empty for any.
        std::wstring serialNumber = {};
        /// The names of further settings, which no device could take. They are reported as failed.
        std::vector<std::string> impossibleSettings = {};
    };

    struct SwSettUpdate {
        DeployMode deployMode = dmInvalid;
        const char* url = nullptr;
        const char* notesPath = nullptr;
        IConfigurationManager* configurationManager = nullptr; ///< must outlive the job
        std::vector<AnyUserPref> userPreferences;
        std::vector<PluginConfig> pluginSettings;
    };

    struct FWDownload {
        DeployMode deployMode = dmInvalid;
        int32_t downloadNumber = 0;
        uint16_t pid = 0;
        bool isUpdateValid = false;
        uint32_t deviceVersion = 0;
    };

    struct VerdantThemeDownload {
        DeployMode deployMode = dmInvalid;
        const char* url = nullptr;
        std::string targetPath;
    };

    virtual void ReceiveFWUpdate(UpdateID id, const FWUpdate& update) = 0;
    virtual void ReceiveDevSettUpdate(UpdateID id, const DevSettUpdate& update) = 0;
    virtual void ReceiveSwSettUpdate(UpdateID id, const SwSettUpdate& update) = 0;
    /// Ignores a version that is not newer than the running one, and reports dmScheduled as a failure.
    virtual void ReceiveSoftware(UpdateID id, const SWUpdate& update) = 0;
    /// Queues the report on an upgrade that the program's previous run started. The id is not used.
    virtual void ReceiveSWcheck(UpdateID id) = 0;
    /// Withdraws the product's listed firmware update, whoever has listed it.
    virtual void RemoveFWUpdate(int pid) = 0;
    /// Lists, as `newId`, a download of the archive of the listed update `sourceId`. Does nothing when that
    /// is not listed.
    virtual void ReceiveFWUDownload(UpdateID sourceId, UpdateID newId, const FWDownload& download) = 0;
    /// Lists the download as `newId`. `sourceId` is only logged.
    virtual void ReceiveVerdantThemeDownload(UpdateID sourceId, UpdateID newId,
                                             const VerdantThemeDownload& download) = 0;
    /// Withdraws every listed update but these.
    virtual void RefreshUpdateList(UpdateID* ids, int count) = 0;
    virtual void RemoveUpdate(UpdateID id) = 0; ///< withdraws a listed update

protected:
    ~IUpdateHandler() = default;
};

/// Copies a text of one of the records above into a string. Null gives an empty string.
template <typename Char>
std::basic_string<Char> textOrEmpty(const Char* text) {
    return text ? text : std::basic_string<Char>();
}
