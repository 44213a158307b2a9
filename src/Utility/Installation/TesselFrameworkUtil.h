#pragma once

#include "Portico/Export.h"

#include <filesystem>
#include <string>

namespace Corvex {

/// Where the framework and the running program are installed. The program lies in a bundle:
///
///     Corvex Atrium/Contents/Info.txt                  name and versions, see Portico/BundleInfo.h
///                           /Resources                 what the program ships
///                           /SoftphonePlugins, /DevicePlugins
///                           /Frameworks/Tesselkit.framework/Resources    what the framework ships
///
/// The programs and libraries themselves may lie anywhere below Contents and their framework.
class TESSEL_API TesselFrameworkUtil {
public:
    /// Returns the locations of this process.
    static const TesselFrameworkUtil& instance();

    /// `library` is the file that holds the framework's code, `program` the running program.
    TesselFrameworkUtil(const std::filesystem::path& library, const std::filesystem::path& program);

    /// The folder that ends with "Tesselkit.framework" (or the name of an SDK); empty when the code runs
    /// outside one.
    std::wstring getTesselFrameworkPath() const;
    /// The program's Contents folder; in an SDK the framework's own folder.
    std::wstring getCurrentPath() const;

    const std::filesystem::path& frameworkPath() const { return m_frameworkPath; }
    const std::filesystem::path& currentPath() const { return m_isSdk ? m_frameworkPath : m_contents; }
    std::filesystem::path resourcePath() const { return m_contents / "Resources"; }
    bool isSdk() const { return m_isSdk; }
    /// The name in the program's bundle information, otherwise the program's file name.
    const std::string& programName() const { return m_programName; }

    /// Copies only when the destination does not exist; a failed copy is ignored.
    static void copyDefaultConfigIfMissing(const std::wstring& source, const std::wstring& destination);

private:
    std::filesystem::path m_frameworkPath;
    bool m_isSdk = false;
    std::filesystem::path m_contents;
    std::string m_programName;
};

/// For tests: while this object lives, the process takes itself for the program installed in `bundle`
/// (".../Corvex Atrium"). Only one such object may exist at a time. Create it before threads that ask for
/// paths.
class TESSEL_API InstalledProgram {
public:
    explicit InstalledProgram(const std::filesystem::path& bundle);
    ~InstalledProgram();
    InstalledProgram(const InstalledProgram&) = delete;
    InstalledProgram& operator=(const InstalledProgram&) = delete;

private:
    const TesselFrameworkUtil m_locations;
};

} // namespace Corvex
