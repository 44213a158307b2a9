#pragma once

#include "Plugins/Softphones/Common/MacCommonPipe.h"
#include "tests/Support/Eventually.h"

#include <deque>
#include <mutex>
#include <stdexcept>

/// Test helper: one end of the Jabber link that listens and keeps what arrives.
class JabberEnd {
public:
    explicit JabberEnd(Jabber::MacCommonPipe::Ports ports)
        : pipe(ports, [this](const Jabber::Message& message) {
              const std::lock_guard lock(m_mutex);
              m_messages.push_back(message);
          }) {
        pipe.StartPipe();
    }

    /// Waits for the oldest message that was not taken yet. Throws when none comes.
    Jabber::Message next() {
        Jabber::Message message;
        const auto take = [&] {
            const std::lock_guard lock(m_mutex);
            if (m_messages.empty()) return false;
            message = m_messages.front();
            m_messages.pop_front();
            return true;
        };
        if (!eventually(take)) throw std::runtime_error("no message came");
        return message;
    }

private:
    std::mutex m_mutex;
    std::deque<Jabber::Message> m_messages;

public:
    Jabber::MacCommonPipe pipe; ///< last, so that its thread ends first
};
