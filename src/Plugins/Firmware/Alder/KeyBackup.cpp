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

/// What the file beside a module's only copy tells: the port and the address in the first line, the image in
/// the second, and the serial number in the rest.
struct Note {
    std::string port;
    std::string address;
    std::string image;
    std::string serialNumber;
};

std::optional<Note> readNote(const fs::path& file) {
    if (!file.filename().string().starts_with(kName) || file.extension() != kNoteExtension)
        return std::nullopt;
    std::istringstream text(Corvex::readStoredFile(file).value_or(""));
    Note note;
    std::string place;
    if (!std::getline(text, place) || !std::getline(text, note.image)) return std::nullopt;
    std::istringstream(place) >> note.port >> note.address;
    std::getline(text, note.serialNumber, '\0');
    return note;
}

/// A serial number may hold any letters, so its digest stands in the file's name.
std::string nameOf(const std::string& serialNumber, const std::string& address, const std::string& port) {
    constexpr size_t kDigits = 16;
    if (serialNumber.empty() && address.empty()) return kName + port;
    const std::string id = serialNumber.empty() ? "address " + address : "serial " + serialNumber;
    return kName + Crypto::sha512(id.data(), id.size()).substr(0, kDigits);
}

/// Returns nothing when one of them is not known.
std::optional<bool> areEqual(const std::string& one, const std::string& other) {
    return one.empty() || other.empty() ? std::nullopt : std::optional(one == other);
}

} // namespace

KeyBackup::KeyBackup(const std::string& serialNumber, uint32_t locationId, const std::string& address)
    : m_serialNumber(serialNumber), m_address(address), m_port(longtostr(locationId, 16)) {
    std::string folder;
    if (Corvex::PathUtils::getPstorePath(folder) != 0) return;
    m_keysFile = folder + nameOf(serialNumber, address, m_port) + ".xml";

    std::error_code error;
    fs::file_time_type latest = fs::file_time_type::min();
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, error)) {
        const std::optional<Note> note = readNote(entry.path());
        if (!note) continue;
        std::optional<bool> isOwn = areEqual(note->serialNumber, serialNumber);
        if (!isOwn) isOwn = areEqual(note->address, address);
        if (!isOwn.value_or(note->port == m_port)) continue;
        // Of several modules that were cut at this port, the last one is the likeliest.
        const fs::file_time_type written = isOwn ? fs::file_time_type::max() : entry.last_write_time(error);
        if (written < latest) continue;
        latest = written;
        m_isOnlyCopy = true;
        m_image = note->image;
        m_keysFile = fs::path(entry.path()).replace_extension(".xml");
        if (serialNumber.empty()) m_serialNumber = note->serialNumber;
        if (address.empty()) m_address = note->address;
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
    if (file.isOpen() && file.commit(m_port + " " + m_address + "\n" + image + "\n" + m_serialNumber))
        return true;
    LOG_ERROR("Could not write " + m_noteFile.string());
    return false;
}
