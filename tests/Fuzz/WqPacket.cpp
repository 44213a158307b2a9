#include "Protocols/WQEncoder/WQPacket.h"
#include "DeviceManager/SecondGeneration/Events/WQFragments.h"
#include "tests/Fuzz/Fuzz.h"

#include <vector>

// The input is a series of input reports. Each packet that they complete is read, and written again.

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    return {joined({"03 01 01 10 06 00 00 00 08 01 01"}),
            joined({"03 01 02 10 10 20 00 00 09 00 01 0A 00", "03 02 02 00 01 0A 00 00 00 00 00"}),
            joined({"03 01 01 10 12 00 00 00 0A 0E 22 00 01 02 01 00 01 00 31 00 01 00 41"}),
            joined({"03 01 01 30 09 00 00 00 00 01 00 00 00 01"})};
}

void Fuzz::run(ByteView input) {
    WQFragments fragments;
    for (const Bytes& report : split(input)) {
        const auto bytes = fragments.add(report.data(), static_cast<int32_t>(report.size()));
        if (!bytes) continue;
        wq_deque stream(bytes->begin(), bytes->end());
        WQPacket packet;
        if (packet.deserialize(stream) != WQPacket::kRead) continue;
        packet.WQStringForDebugging();

        const auto address = WQAddress::adjustAddress(packet.getAddress());
        Bytes behind;
        address->contains(packet.getAddress().get());
        WQAddress::ignorableAddress(address->getAddress());
        WQAddress::adjustAddressWithPort(address->getAddress(), report.back(), behind);

        wq_deque written;
        packet.serialize(written);
    }
}
