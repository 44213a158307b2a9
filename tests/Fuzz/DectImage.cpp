#include "Firmware/Handlers/Dect/FwuContext.h"
#include "Firmware/Handlers/Dect/FwuLog.h"
#include "tests/Fuzz/Fuzz.h"
#include "tests/Support/DectImages.h"

#include <vector>

// The input is read as a stream image and as a firmware image, with the checksum of its header put right.

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    using DectImages::pattern;
    return {bytesOf(DectImages::firmware({{0x1000, pattern(5)}, {0x2000, pattern(16)}})),
            bytesOf(DectImages::stream(pattern(120)))};
}

void Fuzz::run(ByteView input) {
    constexpr size_t kChecksumAt = 60;
    Bytes file(input.begin(), input.end());
    if (file.size() >= kChecksumAt + 2 && file[0] == 'F') {
        const uint16_t checksum = Dect::Crc16(input.first(kChecksumAt));
        file[kChecksumAt] = checksum & 0xFF;
        file[kChecksumAt + 1] = checksum >> 8;
    }
    Dect::setLogPathFile("/dev/null", 1);
    Dect::FwuContext image;
    require(image.Open(fileWith("image", file)), "the file opens");
    image.GetFwsInfo();
    const auto header = image.GetFwuHeader();
    for (const bool isHigh : {false, true}) {
        if (!header || !image.ScanFwuBlocks(*header, isHigh)) return;
        for (const Dect::FwuFileBlockType& block : image.blocks())
            require(image.GetFwuBlock(block.address + block.length / 2, 4096).has_value(),
                    "a scanned block can be read");
    }
}
