#include "Plugins/Firmware/Alder/KeyBackup.h"

#include "Base/Crypto.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <optional>
#include <sstream>

namespace fs = std::filesystem;

namespace {

constexpr const char* kName = "usersettings_";
constexpr const char* kNoteExtension = ".owner";

/// What the file beside a module's only copy tells, a line each; the serial number is the rest.
struct Note {
    std::string port;
    std::string image;
    std::string serialNumber;
};

std::optional<Note> readNote(const fs::path& file) {
    if (!file.filename().string().starts_with(kName) || file.extension() != kNoteExtension)
        return std::nullopt;
    std::istringstream text(Corvex::readStoredFile(file).value_or(""));
    Note note;
    if (!std::getline(text, note.port) || !std::getline(text, note.image)) return std::nullopt;
    std::getline(text, note.serialNumber, '\0');
    return note;
}

/// A serial number may hold any letters, so its digest stands in the file's name.
std::string nameOf(const std::string& serialNumber, const std::string& port) {
    constexpr size_t kDigits = 16;
    const std::string id = "serial " + serialNumber;
    return kName + (serialNumber.empty() ? port : Crypto::sha512(id.data(), id.size()).substr(0, kDigits));
}

} // namespace

KeyBackup::KeyBackup(const std::string& serialNumber, uint32_t locationId)
    : m_serialNumber(serialNumber), m_port(longtostr(locationId, 16)) {
    std::string folder;
    if (Corvex::PathUtils::getPstorePath(folder) != 0) return;
    m_keysFile = folder + nameOf(serialNumber, m_port) + ".xml";

    std::error_code error;
    fs::file_time_type latest = fs::file_time_type::min();
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, error)) {
        const std::optional<Note> note = readNote(entry.path());
        if (!note) continue;
        const bool isKnownByPort = serialNumber.empty() || note->serialNumber.empty();
        if (isKnownByPort ? note->port != m_port : note->serialNumber != serialNumber) continue;
        // Of several modules that were cut at this port, the last one is the likeliest.
        const fs::file_time_type written =
            isKnownByPort ? entry.last_write_time(error) : fs::file_time_type::max();
        if (written < latest) continue;
        latest = written;
        m_isOnlyCopy = true;
        m_image = note->image;
        m_keysFile = fs::path(entry.path()).replace_extension(".xml");
        if (serialNumber.empty()) m_serialNumber = note->serialNumber;
    }
    m_noteFile = fs::path(m_keysFile).replace_extension(kNoteExtension);
}

bool KeyBackup::save(const BTSettingsUtils::Records& keys) const {
    if (BTSettingsUtils::WritePSKeyStoreToFile(keys, m_keysFile.wstring())) return true;
    LOG_ERROR("BTSettingsUtils::WritePSKeyStoreToFile failed");
    return false;
}

bool KeyBackup::load(BTSettingsUtils::Records& keys) const {
    BTSettingsUtils::Records loaded;
    if (!BTSettingsUtils::ReadPSKeyStoreFromFile(loaded, m_keysFile.wstring())) {
        LOG_ERROR("BTSettingsUtils::ReadPSKeyStoreFromFile failed");
        return false;
    }
    keys = std::move(loaded);
    return true;
}

void KeyBackup::remove() const {
    std::error_code error;
    fs::remove(m_noteFile, error);
    fs::remove(m_keysFile, error);
}

bool KeyBackup::markAsOnlyCopy(const std::string& image) const {
    Corvex::FileReplacement file(m_noteFile);
    if (file.isOpen() && file.commit(m_port + "\n" + image + "\n" + m_serialNumber)) return true;
    LOG_ERROR("Could not write " + m_noteFile.string());
    return false;
}
