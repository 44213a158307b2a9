#pragma once

#include <filesystem>
#include <iosfwd>

namespace Corvex {

/// The report on attached devices that goes with a support request. `root` is the folder that holds /sys.
class USBToplogyUtils {
public:
    /// Writes all USB devices, then the maker's HID devices.
    static void writeUSBTopologyToFile(std::ostream& out, const std::filesystem::path& root = "/");
};

} // namespace Corvex
