#pragma once

#include <string>

namespace Corvex {

/// By this a device is known again after a sleep, after a firmware update or in another socket.
struct KnownDevice {
    std::wstring identity; ///< tells it from all others; empty for no device
    std::wstring path;     ///< decides between headsets that their maker has numbered alike
};

} // namespace Corvex
