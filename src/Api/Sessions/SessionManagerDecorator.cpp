#include "Api/Sessions/SessionManagerDecorator.h"

#include "Api/Calls/ICallManagerState.h"
#include "Api/Sessions/ISessionManager.h"
#include "Base/Trace.h"

uint32_t SessionManagerDecorator::NumOfActiveCalls() const {
    FUNCLOG;
    if (!sessionManager) return 0;
    uint32_t count = 0;
    ICallManagerState* state = nullptr;
    if (sessionManager->getCallManagerState(&state) == SM_RESULT_SUCCESS && state) {
        ICallInfoGroup* calls = nullptr; // owned by `state`
        if (state->getCalls(&calls) && calls) count = calls->numCalls();
        state->Release();
    }
    LOG_DEBUG("Number of calls: %u", count);
    return count;
}
