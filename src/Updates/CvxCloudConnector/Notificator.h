#pragma once

#include "Base/Observable.h"

namespace Cloud {

/// The side of a `Notificator` that listeners get. It only refers to the registry.
template <typename T>
class Registrator {
public:
    explicit Registrator(Observable<T>& listeners) : m_listeners(&listeners) {}

    void RegisterListener(T* listener) const { m_listeners->subscribe(listener); }
    /// Waits for a call of the listener that runs on another thread, for 2 seconds at most.
    void UnregisterListener(T* listener) const { m_listeners->cancel_subscription(listener); }

private:
    Observable<T>* m_listeners;
};

/// The side of a `Notificator` that the source of the events gets. It only refers to the registry.
template <typename T>
class Notifier {
public:
    explicit Notifier(Observable<T>& listeners) : m_listeners(&listeners) {}

    /// Calls the listeners on this thread, in the order of their registration.
    template <typename Operation, typename... Values>
    void NotifyListeners(Operation operation, Values&&... values) const {
        FUNCLOG;
        m_listeners->fire_to_all(operation, std::forward<Values>(values)...);
    }

private:
    Observable<T>* m_listeners;
};

/// The registry of one listener interface. It outlives its registrators and notifiers, which may be used
/// from any thread.
template <typename T>
class Notificator {
public:
    Registrator<T> GetRegistrator() { return Registrator<T>(m_listeners); }
    Notifier<T> GetNotifier() { return Notifier<T>(m_listeners); }

private:
    Observable<T> m_listeners;
};

} // namespace Cloud
