#include "DeviceManager/Common/HidPipe/HidPipeDataDecode.h"
#include "tests/Fuzz/Fuzz.h"

#include <algorithm>
#include <string>
#include <vector>

// The input is a series of input reports.

namespace {

struct Listener : IMOCEventsExtCallback {
    void onMOCDisplayData(const MOCDisplayEventArgs& args) override {
        Fuzz::require(args.count >= 0 && args.count <= std::ssize(args.calls), "the count fits the calls");
        for (const DisplayDeviceCallData& call : args.calls)
            Fuzz::require(std::ranges::count(call.callerName, 0) && std::ranges::count(call.friendlyName, 0),
                          "the names are terminated");
    }
};

} // namespace

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    const std::string call = "00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 07 00 00 00";
    return {joined({"06 FF 01 09 01 17 00 17 00 01 02 " + call + " 03"}),
            joined({"06 FF 01 0A 01 16 00 16 00 " + call + " 41 00"}),
            joined({"06 FF 01 0B 01 18 00 14 00 " + call, "06 FF 02 10 41 00 42 00"})};
}

void Fuzz::run(ByteView input) {
    Listener listener;
    HidPipeDataDecode decoder;
    decoder.regCbMOCEventsExt(&listener);
    for (const Bytes& report : split(input))
        decoder.setHidPipeInputReport(report.data(), static_cast<int32_t>(report.size()));
}
