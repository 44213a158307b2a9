#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>

namespace Corvex {

/// Named texts in one JSON file, shared between the processes of a user: each change is made under a lock of
/// the file and replaces it at once, so that readers see the old or the new one. The file holds nothing but
/// texts.
class StoredValues {
public:
    /// The values of the running program: "Corvex/<program>.json" in the user's configuration folder.
    static StoredValues ofThisProgram();

    explicit StoredValues(std::filesystem::path file) : m_file(std::move(file)) {}

    /// Returns nothing when the key is missing or holds something other than a text.
    std::optional<std::string> get(const std::string& key) const;
    /// Returns false when the file cannot be written; it is then as it was.
    bool set(const std::string& key, const std::string& value);
    bool remove(const std::string& key);

private:
    using Texts = std::map<std::string, std::string>;

    Texts read() const;
    bool write(const Texts& texts) const;
    bool change(const std::function<void(Texts&)>& edit);

    std::filesystem::path m_file;
};

} // namespace Corvex
