#pragma once

#include "Api/Devices/DMResult.h"
#include "Base/Observable.h"
#include "Base/Trace.h"

#include <utility>

/// The listeners of one device event source. Listeners are not owned: each cancels before it is destroyed.
/// All operations may be called from any thread, also from inside a listener's call; `fire` calls the
/// listeners on its own thread, in the order of their subscription, without a lock.
template <typename T>
class DMEvent : private detail::ObservableBase<T, T*> {
public:
    /// Returns DM_RESULT_FAIL when the listener is already subscribed, and DM_RESULT_ILLEGAL_ARGUMENT for
    /// null.
    DMResult subscribe(T* listener) {
        return change(listener, [&] { return Base::subscribe(listener); });
    }

    /// Returns DM_RESULT_NOT_FOUND when the listener is not subscribed, and DM_RESULT_ILLEGAL_ARGUMENT for
    /// null. Waits for a call of the listener that runs on another thread, so never call it under a lock that
    /// the listener takes.
    DMResult cancel_subscription(T* listener) {
        return change(listener, [&] { return Base::cancel_subscription(listener); });
    }

    /// Never throws. A listener that throws ends this one event: those after it do not get it.
    template <typename... Args, typename... Values>
    void fire(void (T::*method)(Args...), Values&&... values) noexcept {
        try {
            Base::stable_fire(method, std::forward<Values>(values)...);
        } catch (const std::exception& exception) {
            LOG_DEBUG("std:: exception: %s", exception.what());
        } catch (...) {
            LOG_DEBUG("... exception");
        }
    }

private:
    using Base = detail::ObservableBase<T, T*>;

    template <typename Change>
    static DMResult change(T* listener, Change apply) {
        if (!listener) return DM_RESULT_ILLEGAL_ARGUMENT;
        try {
            switch (apply()) {
            case Base::RESULT_NULL_LISTENER:
                return DM_RESULT_ILLEGAL_ARGUMENT;
            case Base::RESULT_NOT_SUBSCRIBED:
                return DM_RESULT_NOT_FOUND;
            case Base::RESULT_DONE:
                return DM_RESULT_SUCCESS;
            default:
                return DM_RESULT_FAIL;
            }
        } catch (...) {
            return DM_RESULT_FAIL;
        }
    }
};
