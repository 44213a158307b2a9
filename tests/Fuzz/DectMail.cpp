#include "Firmware/Handlers/Dect/FwuApi.h"
#include "tests/Fuzz/Fuzz.h"
#include "tests/Support/DectImages.h"

#include <string>
#include <vector>

// The input is a series of steps for an engine that has sound images. The first byte of a step tells its
// kind.

namespace {

enum Step { Mail, Report, Acknowledgement, Expiry, ReportSize, StepKinds };

struct Owner : Dect::FwuEvents {
    unsigned StartTimer(unsigned) override { return ++timer; }
    void StopTimer(unsigned) override {}
    void Status(unsigned, Dect::ApiFwuModeIdType, Dect::DeviceStatusType) override {}
    void Progress(unsigned, Dect::ApiFwuModeIdType, Dect::DeviceProgressType, unsigned percent) override {
        Fuzz::require(percent <= 100, "progress is a percentage");
    }
    void TxMessage(Dect::ByteView) override {}
    void TxReport(Dect::ByteView) override {}

    unsigned timer = 0;
};

} // namespace

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    const std::string base = "EE FF C0 00 00 00 00 00 01 20 01 01 00 00 00 10 00 00 00 00 08 00";
    return {joined({"00 01 4F 00", "00 02 4F 01 00 " + base, "00 05 4F 00 " + base,
                    "00 07 4F 00 01 00 00 00 00 20 00 00 40 00 00 00",
                    "00 09 4F 00 01 00 00 00 00 20 00 00 40 00 00 00",
                    "00 14 4F 00 01 00 00 00 00 10 00 00 02 80 00 80 00", "00 0B 4F 01 00 00 00"}),
            joined({"04 40", "01 05 20 05 81 4F 00 FF FF", "02",
                    "00 85 4F 47 47 47 47 47 47 47 47 47 47 47 47 47 47 47 47 00 00 00 00", "00 84 4F 01",
                    "00 89 4F 00", "03"})};
}

void Fuzz::run(ByteView input) {
    using DectImages::pattern;
    static const std::string firmware = fileWith(
        "image.fwu", bytesOf(DectImages::firmware({{0x1000, pattern(0x100)}, {0x2000, pattern(0x400)}})));
    static const std::string stream = fileWith("image.fws", bytesOf(DectImages::stream(pattern(300))));

    Owner owner;
    Dect::FwuApi engine(&owner);
    Dect::FwuApi::SetLogPathFile("/dev/null", 1);
    engine.SetFile(firmware);
    engine.SetFile(stream);
    engine.SetMode(true);
    for (const Bytes& step : split(input)) {
        if (step.empty()) continue;
        const ByteView bytes = ByteView(step).subspan(1);
        // clang-format off
        switch (step[0] % StepKinds) {
        case Mail:            engine.RxMessage(bytes);              break;
        case Report:          engine.RxReport(bytes);               break;
        case Acknowledgement: engine.RxAck();                       break;
        case Expiry:          engine.Timeout(owner.timer);          break;
        case ReportSize:      engine.SetReportInfo(5, step.back()); break;
        }
        // clang-format on
    }
    engine.SetMode(false);
}
