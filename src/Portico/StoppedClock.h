#pragma once

#include "Portico/Export.h"

namespace Platform {

/// For tests: the clock stands still while this object lives, and waits last as long as usual. So steps that
/// must follow each other within a time do so on a busy computer too. No `FasterClock` may exist meanwhile.
class TESSEL_API StoppedClock {
public:
    StoppedClock();
    ~StoppedClock();
    StoppedClock(const StoppedClock&) = delete;
    StoppedClock& operator=(const StoppedClock&) = delete;
};

} // namespace Platform
