#pragma once

#include "Portico/Export.h"

namespace Platform {

/// For tests whose `FasterClock` must bridge minutes, and would leave a busy computer no time to answer.
/// While this object lives, that clock leaves every time-out at least 3 real seconds, or its full length when
/// that is less. A sleep keeps a quarter of its length, up to 100 ms, because loops that poll a device count
/// their sleeps. Only one such object may exist at a time.
class TESSEL_API PatientWaits {
public:
    PatientWaits();
    ~PatientWaits();
    PatientWaits(const PatientWaits&) = delete;
    PatientWaits& operator=(const PatientWaits&) = delete;
};

} // namespace Platform
