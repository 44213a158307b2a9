#include "Plugins/Softphones/Common/MacCommonPipe.h"

#include "Base/Trace.h"

#include <chrono>
#include <cstring>
#include <string_view>

namespace Jabber {

constexpr std::chrono::seconds kSendTimeout{5};

void MacCommonPipe::StartPipe() {
    StopPipe();
    m_port = Platform::MessagePort::create(m_ports.local,
                                           [this](std::string_view bytes) { DecodeAndFire(bytes); });
}

void MacCommonPipe::Send(const Message& message) const {
    FUNCLOG;
    const JabberCallArgs record = MakePipeArgs(message);
    Platform::MessagePort::send(m_ports.remote, {reinterpret_cast<const char*>(&record), sizeof record},
                                kSendTimeout);
}

void MacCommonPipe::DecodeAndFire(std::string_view bytes) const {
    JabberCallArgs record;
    if (bytes.size() != sizeof record) return;
    std::memcpy(&record, bytes.data(), sizeof record);
    LOG_TRACE("a record with the call state " + GetCallState(record));
    m_receiver(readPipeArgs(record));
}

} // namespace Jabber
