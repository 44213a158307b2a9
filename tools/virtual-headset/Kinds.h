#pragma once

#include "tools/virtual-headset/PlayedDevice.h"

#include <memory>
#include <span>

/// A kind of device that `--kind` can name.
struct Kind {
    const char* name;
    uint16_t productId; ///< unless `--product` gives another
    std::unique_ptr<PlayedDevice> (*make)(const PlayOptions&);
    const char* description;
};

/// The first is played when no kind is named.
std::span<const Kind> kinds();
