#include "Utility/Files/StoredValues.h"

#include "Base/JsonDeSerializer.h"
#include "Base/JsonSerializer.h"
#include "Platform/Users.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/TesselFrameworkUtil.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <sstream>

namespace Corvex {
namespace {

namespace fs = std::filesystem;

/// A lock that one process or thread holds at a time. It locks a file of its own, because the values' file is
/// replaced.
class FileLock {
public:
    explicit FileLock(const fs::path& file) : m_file(open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {
        while (m_file >= 0 && flock(m_file, LOCK_EX) != 0 && errno == EINTR) {
        }
    }
    ~FileLock() {
        if (m_file >= 0) close(m_file);
    }
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

    bool isHeld() const { return m_file >= 0; }

private:
    const int m_file;
};

fs::path besideWithEnding(fs::path file, const char* ending) {
    return file += ending;
}

} // namespace

StoredValues StoredValues::ofThisProgram() {
    return StoredValues(Platform::configurationFolder() / "Corvex" /
                        (TesselFrameworkUtil::instance().programName() + ".json"));
}

std::optional<std::string> StoredValues::get(const std::string& key) const {
    Texts texts = read();
    const auto found = texts.find(key);
    return found == texts.end() ? std::nullopt : std::optional(std::move(found->second));
}

bool StoredValues::set(const std::string& key, const std::string& value) {
    return change([&](Texts& texts) { texts[key] = value; });
}

bool StoredValues::remove(const std::string& key) {
    return change([&](Texts& texts) { texts.erase(key); });
}

bool StoredValues::change(const std::function<void(Texts&)>& edit) {
    std::error_code ignored;
    fs::create_directories(m_file.parent_path(), ignored);
    const FileLock lock(besideWithEnding(m_file, ".lock"));
    if (!lock.isHeld()) return false;
    Texts texts = read();
    edit(texts);
    return write(texts);
}

StoredValues::Texts StoredValues::read() const {
    const std::optional<std::string> content = readStoredFile(m_file);
    if (!content) return {};
    const JsonDeSerializer document(*content);
    Texts texts;
    for (const std::string& key : document.getMemberNames()) {
        std::string text;
        if (document.tryGetValue(key.c_str(), text)) texts[key] = std::move(text);
    }
    return texts;
}

bool StoredValues::write(const Texts& texts) const {
    JsonSerializer document;
    for (const auto& [key, value] : texts)
        document.setValue(key, value);
    std::ostringstream text;
    document.serializeToFile(text);
    FileReplacement file(m_file);
    return file.isOpen() && file.commit(text.str());
}

} // namespace Corvex
