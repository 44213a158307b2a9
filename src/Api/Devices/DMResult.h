#pragma once

#include <cstdint>

/// The result of every device call.
enum DMResult : int32_t {
    DM_RESULT_SUCCESS = 0,
    DM_RESULT_FAIL = 1,
    DM_RESULT_BUFFER_TOO_SMALL = 2,
    DM_RESULT_ILLEGAL_ARGUMENT = 3,
    DM_RESULT_NOT_FOUND = 4,
    DM_RESULT_NOT_SUPPORTED = 5,
    DM_RESULT_DATA_NOT_AVAILABLE = 6, ///< the device has not reported the value yet
    DM_RESULT_BUSY = 7,
    DM_RESULT_USAGE_NOT_FOUND = 8, ///< no report of the asked kind carries the usage
    DM_RESULT_NOT_IMPLEMENTED = 9,
    DMRESULT_INVALID_PRODUCT_SERIAL_NO = 10,
    DMRESULT_INVALID_PRODUCT_BUILD_NO = 11,
};
