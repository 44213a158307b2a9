#include "Plugins/Softphones/Common/MacCommonPipe.h"

#include "Base/Trace.h"

#include <chrono>
#include <cstring>
#include <string_view>

namespace Jabber {

constexpr std::chrono::seconds kSendTimeout{5}, kNoWait{0};

void MacCommonPipe::StartPipe() {
    StopPipe();
    {
        const std::lock_guard lock(m_senderMutex);
        m_sender = std::make_unique<Platform::SerialQueue>("Jabber sender");
        m_hurry = {};
    }
    m_port = Platform::MessagePort::create(m_ports.local,
                                           [this](std::string_view bytes) { DecodeAndFire(bytes); });
}

void MacCommonPipe::StopPipe() {
    m_port.reset();
    std::unique_ptr<Platform::SerialQueue> sender; // destroyed after the lock
    const std::lock_guard lock(m_senderMutex);
    m_hurry.request_stop();
    sender.swap(m_sender);
}

void MacCommonPipe::Send(const Message& message) const {
    FUNCLOG;
    std::unique_lock lock(m_senderMutex);
    const Platform::TimePoint deadline = Platform::now() + (m_sender ? kSendTimeout : kNoWait);
    const auto transfer = [deadline, remote = m_ports.remote, record = MakePipeArgs(message),
                           hurry = m_hurry.get_token()] {
        Platform::MessagePort::send(remote, {reinterpret_cast<const char*>(&record), sizeof record},
                                    deadline - Platform::now(), hurry);
    };
    if (m_sender && m_sender->post(transfer)) return;
    lock.unlock();
    transfer();
}

void MacCommonPipe::DecodeAndFire(std::string_view bytes) const {
    JabberCallArgs record;
    if (bytes.size() != sizeof record) return;
    std::memcpy(&record, bytes.data(), sizeof record);
    LOG_TRACE("a record with the call state " + GetCallState(record));
    m_receiver(readPipeArgs(record));
}

} // namespace Jabber
