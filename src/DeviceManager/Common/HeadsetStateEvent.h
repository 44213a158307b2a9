#pragma once

#include "Api/Devices/EventRecords.h"

#include <string>

/// A headset-state record with this state, `name` cut to 255 and `text` to 63 characters, every other field
/// zero.
HeadsetStateEventArgs makeHeadsetStateEventArgs(HeadsetState state, const std::wstring& name,
                                                const std::string& text);
