#include "Base/TypeConverter.h"
#include "Plugins/Softphones/Common/JabberCallArgs.h"
#include "tests/Fuzz/Fuzz.h"

#include <algorithm>
#include <string>
#include <vector>

// The input is the beginning of a record. Its texts go through the conversions that the two sides use.

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    const Jabber::JabberCallArgs record =
        Jabber::MakePipeArgs({.callState = Jabber::JabberCallState::IncomingCall,
                              .contactName = L"Jürgen",
                              .phoneNumber = L"+49 30 1234"});
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&record);
    return {Bytes(bytes, bytes + sizeof record), Bytes(sizeof record, 'A')};
}

void Fuzz::run(ByteView input) {
    Jabber::JabberCallArgs record{};
    std::copy_n(input.begin(), std::min(input.size(), sizeof record), reinterpret_cast<uint8_t*>(&record));
    Jabber::GetCallState(record);
    const Jabber::Message message = Jabber::readPipeArgs(record);
    Jabber::MakePipeArgs(message);
    for (const std::wstring& text : {message.devicePath, message.contactName, message.phoneNumber})
        utf8(text);
}
