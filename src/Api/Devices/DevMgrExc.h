#pragma once

#include "Api/Devices/DMResult.h"
#include "Base/Trace.h"

#include <exception>
#include <stdexcept>
#include <type_traits>

/// The exception of the device layer. It stays inside: the nets below answer its result at every border.
class DevMgrExc : public std::runtime_error {
public:
    DevMgrExc(DMResult code, const char* message) : std::runtime_error(message), result(code) {}

    const DMResult result;
};

/// The nets around every public operation of the device layers: no exception leaves them, each is one debug
/// line.

/// Answers the body's result; a `DevMgrExc` gives its own, any other exception DM_RESULT_FAIL.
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

/// Answers the body's value, or `fallback` when it throws.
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
