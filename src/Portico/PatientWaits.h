#pragma once

#include "Portico/Export.h"

namespace Platform {

/// For tests whose `FasterClock` must bridge minutes, and would leave a busy computer no time to answer.
/// While this object lives, that clock shortens no time-out to less than 3 real seconds, and none that is
/// shorter anyway. A sleep keeps a quarter of its length, up to 100 ms, because loops that poll a device
/// count their sleeps. One at a time.
class TESSEL_API PatientWaits {
public:
    PatientWaits();
    ~PatientWaits();
    PatientWaits(const PatientWaits&) = delete;
    PatientWaits& operator=(const PatientWaits&) = delete;
};

} // namespace Platform
