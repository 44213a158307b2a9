#pragma once

#include "Base/Trace.h"

#include <exception>
#include <string>

/// Runs the work and lets no exception out. It logs an error instead, in a line that begins with `failure`,
/// and returns false.
template <typename Work>
bool guarded(const char* failure, Work&& work) {
    try {
        work();
        return true;
    } catch (const std::exception& error) {
        LOG_ERROR(std::string(failure) + error.what());
    } catch (...) {
        LOG_ERROR(std::string(failure) + "unknown");
    }
    return false;
}

/// Returns the work's result, or `fallback` when it throws.
template <typename Result, typename Work>
Result guarded(const char* failure, Result fallback, Work&& work) {
    guarded(failure, [&] { fallback = work(); });
    return fallback;
}
