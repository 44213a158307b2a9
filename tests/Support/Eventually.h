#pragma once

#include <chrono>
#include <functional>

/// How long a test waits for something that must come, also on a condition variable or a future. Only a test
/// that fails waits so long. It is real time: a faster clock does not shorten it.
inline constexpr std::chrono::seconds kWaitLimit{30};

/// Asks `condition` again and again, on the caller's thread, until it holds. Returns false if it still does
/// not after kWaitLimit.
[[nodiscard]] bool eventually(const std::function<bool()>& condition);

/// Works like `eventually`, but waits for three minutes: a browser and an emulated computer are very slow on
/// a busy machine.
[[nodiscard]] bool patiently(const std::function<bool()>& condition);
