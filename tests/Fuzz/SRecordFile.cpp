#include "Protocols/CxAudioHidLib/PatchFile.h"
#include "Protocols/CxAudioHidLib/SRecords.h"
#include "tests/Fuzz/Fuzz.h"

#include <cstring>
#include <string>
#include <vector>

// The input is read twice: as the text of a file, and as a series of records, each an address and its data,
// which are written as lines with the right checksums.

namespace {

using namespace CxAudio;

void read(const std::string& text) {
    const std::string path = Fuzz::fileWith("patch.s37", Fuzz::bytesOf(text));
    const SRecordSource source{.path = path.c_str()};
    // The buffer of the chunks is large, and slow under the sanitizer, so only some texts get one.
    if (text.size() % 16 == 1) {
        ChunkImage image;
        HandleS37Records(PatchOption::kBuildChunks, source, &image, sizeof image);
        delete[] image.Buffer;
    }

    patchState() = {};
    PatchFile patch;
    const Status status = readSRecords(source, {"", true}, [&](const SRecord& record) {
        patch.add(record);
        return Status::Ok;
    });
    if (status == Status::Ok) {
        const __S37_FILE file = patch.classify();
        patchState().protect(file, file.SerialNumberStringLength);
    }
}

} // namespace

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    std::string header = "00 00 00 00";
    for (int byte = 0; byte < 96; ++byte)
        header += " 01";
    return {bytesOf(formatSRecord(0x14, hex("50 01 02")) + "\r\nS70500000000FA\r\n"),
            joined({header, "00 10 00 00 43 58 32"})};
}

void Fuzz::run(ByteView input) {
    read(textOf(input));
    std::string lines;
    for (const Bytes& record : split(input)) {
        uint32_t address = 0;
        if (record.size() < sizeof address || record.size() > sizeof address + 250) continue;
        std::memcpy(&address, record.data(), sizeof address);
        lines += formatSRecord(address, ByteView(record).subspan(sizeof address)) + "\n";
    }
    read(lines);
}
