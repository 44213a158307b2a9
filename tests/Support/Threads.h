#pragma once

#include <sys/types.h>

/// Whether this thread of the process, named by its `gettid()`, is blocked in a wait. Returns false for 0.
bool isAsleep(pid_t thread);
