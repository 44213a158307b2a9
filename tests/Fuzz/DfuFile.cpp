#include "Protocols/UsbDfu/DfuFirmware.h"
#include "Protocols/UsbDfu/Endian.h"
#include "tests/Fuzz/Fuzz.h"

#include <cstdio>
#include <string>
#include <vector>

// The input is a DFU file without its last field, the CRC, which is added here.

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    const std::string suffix = textOf(hex("00 01 34 12 7F 04 00 01 55 46 44 12"));
    return {bytesOf("data" + suffix), bytesOf("CSR-dfu2" + std::string(100, '\1') + suffix)};
}

void Fuzz::run(ByteView input) {
    xj::CRC32 crc;
    crc.update(input.data(), input.size());
    Bytes file(input.begin(), input.end());
    file.resize(input.size() + sizeof(uint32_t));
    xj_EndianWriteLittleU32(file.data(), input.size(), crc.accumulator());

    static FILE* const nowhere = std::fopen("/dev/null", "we");
    for (const bool trailerOnly : {false, true}) {
        xj::DfuFirmware firmware, again;
        if (firmware.load(fileWith("in.dfu", file), trailerOnly) != kDfuResultOk) continue;
        firmware.printDescription(nowhere, "", 20, 16);
        const std::string saved = fileWith("out.dfu", {});
        firmware.save(saved);
        again.load(saved);
        require(again == firmware, "a saved file loads as it was");
    }
}
