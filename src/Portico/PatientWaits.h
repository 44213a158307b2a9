#pragma once

#include "Portico/Export.h"

namespace Platform {

/// For tests whose `FasterClock` must bridge minutes, and would leave a busy computer no time to answer.
/// While this object lives, that clock shortens no time-out to less than 3 real seconds, and none that is
/// shorter anyway. Sleeps are shortened as before. One at a time.
class TESSEL_API PatientWaits {
public:
    PatientWaits();
    ~PatientWaits();
    PatientWaits(const PatientWaits&) = delete;
    PatientWaits& operator=(const PatientWaits&) = delete;
};

} // namespace Platform
