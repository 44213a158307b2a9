#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "CallManager/Call.h"

#include <array>
#include <optional>
#include <vector>

class IDevice;

namespace Corvex {

enum class LineState { Held, Active, Idle };
/// By LineType. A line that the device lacks or has not told has no state.
using LineStates = std::array<std::optional<LineState>, 3>;

enum class LineKind {
    AudioLink, ///< The headset's audio link stands for the computer's line. It stays open for a held call.
    Computer,  ///< the computer's line only
    Several,   ///< a line each for the desk phone, the computer and the mobile phone
    Own,       ///< The base switches its lines itself.
};

/// Asks the device. That takes seconds when it is silent, so hold no lock.
LineStates askLines(IDevice* device, LineKind kind);

/// Returns the state that the line needs for the calls on it, or nothing when it may stay as it is.
/// `mustClose` says that the line was used by a call and has not been seen closed since.
std::optional<LineState> neededState(::LineType line, const LineStates& lines,
                                     const std::vector<ptCall>& calls, bool mustClose);

} // namespace Corvex
