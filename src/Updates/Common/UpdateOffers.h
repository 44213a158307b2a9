#pragma once

#include <cstdint>
#include <string>
#include <vector>

class JsonDeSerializer;

/// The offers of updates, as the cloud sends them and as a network share describes them. In `deserialize` a
/// key that is missing, or has another kind, leaves its field empty, 0 or false.

/// The offer of one file: firmware, software or settings.
struct FileUpdateResponsePayload {
    bool allowDecline = true;
    int64_t size = 0;
    uint64_t notificationInterval = 0; ///< between two reminders
    std::string id;
    std::wstring description;
    std::string fileType;
    std::string url;
    std::string releaseNotesUrl;
    std::string deployMode;
    std::wstring displayName;
    std::wstring displayNote;
    std::string scheduleStartDate;
    std::string scheduleStartTime;
    std::string scheduleEndTime;
    std::string policyName;
    std::string type;
    std::string productId; ///< hexadecimal
    std::string version;   ///< the key "version", or else "setid"
    std::string releaseDate;

    static FileUpdateResponsePayload deserialize(JsonDeSerializer& reader);
};

/// One component of a firmware offer.
struct FWUComponent {
    std::wstring description = {};
    std::string version = {};
    std::string fileName = {};
    int64_t size = 0;
    std::string type = {};       ///< says with which of the device's versions it is compared
    std::string languageId = {}; ///< decimal; empty for any language
    std::string pid = {};
    bool shouldReplug = false;
    int32_t maxDuration = 0;
    int32_t headsetId = 0; ///< the type of headset that it is for

    static FWUComponent deserialize(JsonDeSerializer& reader);
};

/// The offer of firmware.
struct FWUResponsePayload : FileUpdateResponsePayload {
    std::vector<FWUComponent> components;
    std::string csrVersion;

    static FWUResponsePayload deserialize(JsonDeSerializer& reader);
};
