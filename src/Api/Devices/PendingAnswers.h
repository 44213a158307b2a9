#pragma once

#include <algorithm>
#include <future>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

/// Callers that wait for something a device sends later as an event. One event answers them all, in the order
/// in which they asked. It may be used from any thread.
template <typename T>
class PendingAnswers {
public:
    /// `send` sends the request and returns whether it succeeded; if not, the future holds `refused` at once.
    /// What `send` throws reaches the caller. The caller is listed as waiting first, because the event may
    /// come while `send` still runs.
    template <typename Send>
    std::future<T> ask(T refused, Send send) {
        const auto answer = std::make_shared<std::promise<T>>();
        std::future<T> future = answer->get_future();
        {
            const std::lock_guard lock(m_mutex);
            m_waiting.push_back(answer);
        }
        try {
            if (!send() && withdraw(answer)) answer->set_value(std::move(refused));
        } catch (...) {
            withdraw(answer);
            throw;
        }
        return future;
    }

    void answer(const T& value) {
        std::vector<Answer> waiting;
        {
            const std::lock_guard lock(m_mutex);
            waiting.swap(m_waiting);
        }
        for (const Answer& one : waiting)
            one->set_value(value);
    }

private:
    using Answer = std::shared_ptr<std::promise<T>>;

    /// Returns false when the request has been answered meanwhile.
    bool withdraw(const Answer& answer) {
        const std::lock_guard lock(m_mutex);
        return std::erase(m_waiting, answer) != 0;
    }

    std::mutex m_mutex;
    std::vector<Answer> m_waiting;
};
