#pragma once

#include "Portico/Clock.h"

namespace Platform {

/// When a time-out that begins now ends. It lasts as long as `waitFor` would wait.
TESSEL_API TimePoint deadlineAfter(Duration timeout);

} // namespace Platform
