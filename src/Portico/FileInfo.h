#pragma once

#include "Portico/LogWriter.h"

#include <string>

/// Write `PORTICO_FILE_VERSION("1.2.3.4");` once in a source file of a program or module, so that
/// `Corvex::FileInfo::getFileVersion` can tell the version of the file that is built from it.
#define PORTICO_FILE_VERSION(version)                                                                        \
    [[gnu::used, gnu::retain, gnu::section(".corvex_version")]] static const char porticoFileVersion[] =     \
        version

namespace Corvex {

class FileInfo {
public:
    /// Returns the version of a program or module file, or of the bundle that a folder holds, without loading
    /// the file. Returns `fallback` when the file carries no version or cannot be read.
    TESSEL_API static std::string getFileVersion(const std::string& path, const std::string& fallback);
};

} // namespace Corvex
