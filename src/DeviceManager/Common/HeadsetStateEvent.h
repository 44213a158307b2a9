#pragma once

#include "Api/Devices/EventRecords.h"

#include <string>

/// Returns a headset-state record with this state. `name` is cut to 255 characters and `text` to 63, and
/// every other field is zero.
HeadsetStateEventArgs makeHeadsetStateEventArgs(HeadsetState state, const std::wstring& name,
                                                const std::string& text);
