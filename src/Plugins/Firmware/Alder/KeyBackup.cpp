#include "Plugins/Firmware/Alder/KeyBackup.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/FileReplacement.h"
#include "Utility/PathUtils.h"
#include "Utility/StoredFile.h"

#include <string>

namespace KeyBackup {
namespace {

constexpr const char* kKeysFile = "usersettings.xml";
constexpr const char* kNoteFile = "usersettings.owner";

/// Returns an empty path when the folder cannot be determined.
std::string pathOf(const char* name) {
    std::string folder;
    return Corvex::PathUtils::getPstorePath(folder) == 0 ? folder + name : "";
}

std::wstring getPSKeyStoreFilePath() {
    return Converter::ConvertUTF8ToWString(pathOf(kKeysFile));
}

std::string noteFor(uint16_t productId, uint32_t locationId) {
    return longtostr(productId, 16) + " " + longtostr(locationId, 16);
}

} // namespace

bool save(const BTSettingsUtils::Records& keys) {
    if (!BTSettingsUtils::WritePSKeyStoreToFile(keys, getPSKeyStoreFilePath())) {
        LOG_ERROR("BTSettingsUtils::WritePSKeyStoreToFile failed");
        return false;
    }
    std::remove(pathOf(kNoteFile).c_str());
    return true;
}

bool load(BTSettingsUtils::Records& keys) {
    BTSettingsUtils::Records loaded;
    if (!BTSettingsUtils::ReadPSKeyStoreFromFile(loaded, getPSKeyStoreFilePath())) {
        LOG_ERROR("BTSettingsUtils::ReadPSKeyStoreFromFile failed");
        return false;
    }
    keys = std::move(loaded);
    return true;
}

void remove() {
    std::remove(pathOf(kNoteFile).c_str());
    std::remove(pathOf(kKeysFile).c_str());
}

void markAsOnlyCopy(uint16_t productId, uint32_t locationId) {
    Corvex::FileReplacement file(pathOf(kNoteFile));
    if (!file.isOpen() || !file.commit(noteFor(productId, locationId)))
        LOG_ERROR("Could not write %s", kNoteFile);
}

bool isOnlyCopy(uint16_t productId, uint32_t locationId) {
    return Corvex::readStoredFile(pathOf(kNoteFile)) == noteFor(productId, locationId);
}

} // namespace KeyBackup
