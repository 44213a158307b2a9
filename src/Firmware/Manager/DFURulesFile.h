#pragma once

#include "Api/Firmware/FirmwareTypes.h"

#include <string>
#include <utility>
#include <vector>

/// Turns an update archive into a plan. The archive is a zip file that holds "rules.json" and the files that
/// this names; docs/firmware-updates.md describes the keys. A caller calls `unpackRulesFile`,
/// `decodeRulesFile` and then `unpackPstoreMaps` with a temporary folder of its own, and removes that in the
/// end. Paths are UTF-8. The functions keep no state.

constexpr const char* kRulesFileName = "rules.json";

/// A map of the persistent store of a Bluetooth chip.
struct pstoreEntry {
    std::string version; ///< decimal
    std::string filename;
};

struct DFURulesFile {
    std::string setId;
    std::string releaseDate;
    bool shouldReplug = false;
    std::vector<DFUFileDescriptor> components; ///< in the file's order, without those of an unknown type
    std::vector<pstoreEntry> pstoreMaps;
};

/// Returns the path of the unpacked rules file. It is empty when that is missing, damaged or larger than a
/// mebibyte. Throws std::system_error when there is no room for it or not even a work folder.
std::string unpackRulesFile(const std::string& archivePath, const std::string& workFolder);

/// Reads the unpacked rules file and unpacks every component's file into `workFolder`. Returns false when no
/// component is usable, or when a file is missing or damaged. Throws std::system_error like
/// `unpackRulesFile`, and another std::runtime_error when a key that takes a text holds a number, an array or
/// an object.
bool decodeRulesFile(std::string archivePath, std::string rulesPath, std::string workFolder,
                     DFURulesFile& rules);

/// Returns the type of a component from its "type" and "transport" keys. The flag is false when they name no
/// known type.
std::pair<bool, DFUFileType> dfuFileType(const std::string& type, const std::string& transport);

/// Copies the maps into the user's persistent-store folder, named after the first component's product.
/// Returns true when all are copied, or when there are none. Those copied before a failure stay.
bool unpackPstoreMaps(const std::string& archivePath, const std::string& workFolder,
                      const DFURulesFile& rules);
