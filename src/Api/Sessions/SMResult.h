#pragma once

#include <cstdint>

/// Result of the session manager's and the sessions' operations.
enum SMResult : int32_t {
    SM_RESULT_SUCCESS = 0,
    SM_RESULT_FAIL = 1,
    SM_RESULT_INVALID_ARGUMENT = 2,
    SM_RESULT_ALREADY_REGISTERED = 3,
    SM_RESULT_NOT_FOUND = 4,
    SM_RESULT_NOT_SUPPORTED = 5,
    SM_RESULT_NO_SESSION_MANAGER = 6, ///< only from the runtime's accessors
};
