#pragma once

#include <functional>

/// Asks `condition` again and again, on the caller's thread, until it holds. Returns false if it still does
/// not after 30 seconds. That is real time: a faster clock does not shorten it.
[[nodiscard]] bool eventually(const std::function<bool()>& condition);
