#pragma once

#include "Platform/MessagePort.h"

#include <chrono>
#include <string>

/// How virtual-zoom and its stand-in for the SDK library talk: one text a message. The program sends the
/// number of an audio command. The library sends such a number too, then a blank and the device; or any other
/// sentence, which the program prints.
namespace ZoomLink {

inline constexpr char kProgramPort[] = "virtual-zoom";
inline constexpr char kLibraryPort[] = "virtual-zoom-sdk";

inline bool send(const char* port, const std::string& text) {
    return Platform::MessagePort::send(port, text, std::chrono::seconds(5));
}

} // namespace ZoomLink
