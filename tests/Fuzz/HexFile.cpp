#include "Firmware/Handlers/HexImage.h"
#include "tests/Fuzz/Fuzz.h"

#include <vector>

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    return {bytesOf(":020000040804EE\r\n:0400100001020304E2\r\n:04000005080400C12A\r\n:00000001FF\r\n")};
}

void Fuzz::run(ByteView input) {
    const auto image = HexImage::parse({reinterpret_cast<const char*>(input.data()), input.size()});
    if (!image) return;
    require(!image->lines.empty(), "an image has data");
    require(image->lineEnds.back() == input.size(), "the last line ends with the text");
}
