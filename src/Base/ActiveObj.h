#pragma once

#include <functional>
#include <memory>
#include <thread>

/// One thread that runs posted functions one at a time, in the order of their posting. Any thread may post, a
/// posted function too. A function that throws is logged, and the next one runs. New code takes
/// `SerialQueue`.
class ActiveObj {
public:
    ActiveObj();
    /// Waits until everything posted before has run; what is posted later is dropped. Never destroy it under
    /// a lock that a posted function takes. When one of its own posted functions destroys it, it drops what
    /// is still queued and does not wait.
    ~ActiveObj();
    ActiveObj(const ActiveObj&) = delete;
    ActiveObj& operator=(const ActiveObj&) = delete;

    void Enqueue(const std::function<void()>& work);

private:
    struct State;
    static void Worker(State& state);

    // Shared with the worker, which may outlive the object for the rest of one function.
    const std::shared_ptr<State> m_state;
    std::thread m_worker;
};

/// An `ActiveObj` that can be stopped at once and that can drop its work.
class ActiveObjExt {
public:
    ActiveObjExt();
    /// Exits and waits for the running function, unless it is called from that function.
    ~ActiveObjExt();
    ActiveObjExt(const ActiveObjExt&) = delete;
    ActiveObjExt& operator=(const ActiveObjExt&) = delete;

    void Enqueue(const std::function<void()>& work);
    /// Lets the running function finish, and runs nothing that is queued. It does not wait, and may be called
    /// repeatedly.
    void Exit();
    /// With true, drops what is queued and all that is posted from now on. With false, runs new work again.
    void Flush(bool flush);
    /// Whether a function runs. Stays true when the worker was stopped while it ran one.
    bool IsBusy() const;

private:
    struct State;
    static void Worker(State& state);

    const std::shared_ptr<State> m_state;
    std::thread m_worker;
};
