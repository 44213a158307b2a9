#pragma once

#include <cstddef>
#include <string>
#include <vector>

/// Compares version texts: hexadecimal numbers separated by ".", "_" or ",". Whatever follows the digits of a
/// part is ignored.
class VersionComparator {
public:
    /// Returns 1 when `first` is newer, 0 when both are equal and -1 when it is older. It also returns -1,
    /// and logs an error, when a part is no number or too large. Parts that one text lacks count as 0, unless
    /// `commonPartsOnly` leaves them out.
    static int compare(std::string first, std::string second, bool commonPartsOnly);

    /// Turns every separator into ".".
    static void normalize(std::string& version);
    /// Appends empty parts until there are `count`.
    static void pad(std::vector<std::string>& parts, size_t count);
    /// Returns 0 for an empty part. Throws std::invalid_argument or std::out_of_range.
    static int convert(const std::string& part);
};
