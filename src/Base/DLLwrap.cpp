#include "Base/DLLwrap.h"

#include <atomic>

// The functions are exported, but a module's own calls always reach its own copy, even when the framework has
// exported the same names before.
#define COUNTER_API __attribute__((visibility("protected")))

namespace {

constinit std::atomic<int32_t> m_RefCnt{0};

} // namespace

COUNTER_API void DLLwrap_IncRefCnt() {
    ++m_RefCnt;
}

COUNTER_API void DLLwrap_DecRefCnt() {
    --m_RefCnt;
}

COUNTER_API int32_t DLLwrap_GetRefCnt() {
    return m_RefCnt;
}
