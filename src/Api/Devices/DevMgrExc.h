#pragma once

#include "Api/Devices/DMResult.h"
#include "Base/Trace.h"

#include <exception>
#include <stdexcept>
#include <type_traits>

/// The exception of the device layer. It never leaves that layer: `DM_xcptnet` turns it into a result.
class DevMgrExc : public std::runtime_error {
public:
    DevMgrExc(DMResult code, const char* message) : std::runtime_error(message), result(code) {}

    const DMResult result;
};

/// Every public operation of the device layers runs inside one of the following guards. They catch every
/// exception and log it as one debug line.

/// Returns the body's result. When the body throws, it returns the result that a `DevMgrExc` carries, or
/// DM_RESULT_FAIL for any other exception.
template <typename Body>
DMResult DM_xcptnet(Body&& body) {
    try {
        return body();
    } catch (const DevMgrExc& exception) {
        LOG_DEBUG("DM exception %d: %s", static_cast<int>(exception.result), exception.what());
        return exception.result;
    } catch (const std::exception& exception) {
        LOG_DEBUG("std:: exception: %s", exception.what());
    } catch (...) {
        LOG_DEBUG("... exception");
    }
    return DM_RESULT_FAIL;
}

/// Returns the body's value, or `fallback` when it throws.
template <typename Fallback, typename Body>
std::invoke_result_t<Body> xcptnet(Fallback fallback, Body&& body) {
    try {
        return body();
    } catch (const DevMgrExc& exception) {
        LOG_DEBUG("DM exception %d: %s", static_cast<int>(exception.result), exception.what());
    } catch (const std::exception& exception) {
        LOG_DEBUG("std:: exception: %s", exception.what());
    } catch (...) {
        LOG_DEBUG("... exception");
    }
    return fallback;
}

template <typename Body>
void void_xcptnet(Body&& body) {
    try {
        body();
    } catch (const std::exception& exception) {
        LOG_DEBUG("std:: exception: %s", exception.what());
    } catch (...) {
        LOG_DEBUG("... exception");
    }
}
