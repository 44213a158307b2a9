#pragma once

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"

#include <boost/archive/xml_iarchive.hpp>
#include <boost/archive/xml_oarchive.hpp>
#include <boost/serialization/nvp.hpp>

#include <exception>
#include <filesystem>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <string>
#include <utility>

/// Files that hold one object as an XML archive of Boost.Serialization. `T` has a `serialize` function.
/// The headers are heavy: include this in sources only.
namespace Corvex {

/// Reads or writes a wide text of an object, in UTF-8 whatever the locale. Use it in `serialize` in place of
/// the text itself.
template <typename Archive>
void serializeText(Archive& archive, const char* name, std::wstring& text) {
    std::string stored;
    if constexpr (Archive::is_saving::value) stored = utf8(text);
    archive& boost::serialization::make_nvp(name, stored);
    if constexpr (Archive::is_loading::value) text = wide(stored);
}

/// `Cached` is for specialisations that remember what they read.
template <typename T, bool Cached = false>
class Serializer {
public:
    explicit Serializer(const std::wstring& path) : m_path(utf8(path)) {}

    /// Returns false when the file cannot be opened. When it cannot be read, it logs an error and returns
    /// false; `object` then holds what was read before the error.
    bool Deserialize(T& object) const {
        return guarded("Unhandled EXCEPTION - De-Serialization Failed!", [&] {
            const std::optional<std::string> content = readStoredFile(m_path);
            if (!content) return false;
            std::stringstream text(*content);
            boost::archive::xml_iarchive archive(text);
            archive >> boost::serialization::make_nvp("xmlRoot", object);
            // The archive's destructor reads the end of the file and, without one, ends the program.
            text.clear();
            text.str("</boost_serialization>\n");
            return true;
        });
    }

    /// Replaces the file at once and creates its folder when that is missing. On failure the file is as it
    /// was.
    bool Serialize(const T& object) const {
        return guarded("Unhandled EXCEPTION - Serialization Failed!", [&] {
            std::ostringstream text;
            {
                boost::archive::xml_oarchive archive(text); // writes the end when it is destroyed
                archive << boost::serialization::make_nvp("XMLRoot", object);
            }
            const std::filesystem::path path = std::filesystem::absolute(m_path);
            createFolder(path.parent_path());
            FileReplacement file(path);
            return file.isOpen() && file.commit(text.str());
        });
    }

private:
    static void createFolder(const std::filesystem::path& folder) {
        std::error_code error;
        std::filesystem::create_directories(folder, error);
        if (error) throw std::runtime_error("File creation failed for serialization");
    }

    template <typename Body>
    static bool guarded(const char* unknownError, Body body) {
        try {
            return body();
        } catch (const std::exception& exception) {
            LOG_ERROR(std::string(exception.what()));
        } catch (...) {
            LOG_FATAL(unknownError);
        }
        return false;
    }

    const std::filesystem::path m_path;
};

} // namespace Corvex
