#pragma once

#include "Portico/Export.h"

/// The entry to firmware updates. May be called from any thread.
class IUpdateRequester {
public:
    /// True from the start of an update until it has reported its end or its failure.
    virtual bool IsAnyDFUongoing() const = 0;
    virtual ~IUpdateRequester() = default;
};

/// Stores the framework's one requester in `*out` and returns 0. Returns -1 when `out` is null or there is no
/// requester.
extern "C" TESSEL_API int getUpdateRequester(IUpdateRequester** out);
