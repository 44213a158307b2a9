#pragma once

#include <string>

namespace Corvex {

class TesselLogUtils {
public:
    /// Collects the log files for a support request in a zip archive, which replaces a file at `archive`.
    /// `systemInformation` is any text of the caller's; it is stored beside the logs too. With `full` the
    /// archive also holds a report on attached devices and the older copies of the logs. Failures are logged;
    /// then there may be no archive.
    ///
    /// The texts may hold code points or, as percent-decoding and `ConvertToWString` leave them, single
    /// bytes.
    static void createLogArchive(const std::wstring& archive, const std::wstring& systemInformation,
                                 bool full);
};

} // namespace Corvex
