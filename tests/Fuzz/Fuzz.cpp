#include "tests/Fuzz/Fuzz.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <sys/mman.h>
#include <unistd.h>

namespace Fuzz {

void require(bool holds, const char* promise) {
    if (holds) return;
    std::fprintf(stderr, "This does not hold: %s\n", promise);
    std::abort();
}

std::vector<Bytes> split(ByteView input) {
    std::vector<Bytes> pieces;
    while (!input.empty()) {
        const ByteView piece = input.subspan(1, std::min<size_t>(input[0], input.size() - 1));
        pieces.emplace_back(piece.begin(), piece.end());
        input = input.subspan(1 + piece.size());
    }
    return pieces;
}

Bytes joined(const std::vector<std::string>& pieces) {
    Bytes input;
    for (const std::string& piece : pieces) {
        const Bytes bytes = hex(piece);
        input.push_back(static_cast<uint8_t>(bytes.size()));
        input.insert(input.end(), bytes.begin(), bytes.end());
    }
    return input;
}

Bytes hex(const std::string& text) {
    Bytes bytes;
    std::istringstream stream(text);
    for (unsigned byte = 0; stream >> std::hex >> byte;)
        bytes.push_back(static_cast<uint8_t>(byte));
    return bytes;
}

Bytes bytesOf(std::string_view text) {
    return {text.begin(), text.end()};
}

std::string textOf(ByteView bytes) {
    return {bytes.begin(), bytes.end()};
}

std::string fileWith(const std::string& name, ByteView contents) {
    static std::map<std::string, int> files;
    const auto [file, isNew] = files.try_emplace(name);
    if (isNew) {
        file->second = memfd_create(name.c_str(), 0);
        std::filesystem::remove(name);
        std::filesystem::create_symlink("/proc/self/fd/" + std::to_string(file->second), name);
    }
    require(ftruncate(file->second, std::ssize(contents)) == 0 &&
                pwrite(file->second, contents.data(), contents.size(), 0) == std::ssize(contents),
            "the input can be written to a file");
    return name;
}

} // namespace Fuzz

/// Writes the seeds into the folder "corpus" of the working folder, if there is one.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    int number = 0;
    for (const Fuzz::Bytes& seed : Fuzz::seeds())
        std::ofstream("corpus/seed-" + std::to_string(++number), std::ios::binary) << Fuzz::textOf(seed);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Fuzz::run({data, size});
    return 0;
}
