#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// What the fuzz targets share. Each target defines `seeds` and `run`; Fuzz.cpp hands them to libFuzzer.
namespace Fuzz {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

/// Valid inputs to start from.
std::vector<Bytes> seeds();
/// Gives one input to the parser. A crash, a sanitizer's report and an escaping exception are findings.
void run(ByteView input);

/// Makes it a finding that a promise of the parser does not hold.
void require(bool holds, const char* promise);

/// Cuts an input into reports or mails: each is a length byte and then that many bytes. Each piece is an
/// allocation of its own, so that the sanitizer sees a read behind its end.
std::vector<Bytes> split(ByteView input);
/// The input that `split` cuts into these pieces, which are written in hexadecimal.
Bytes joined(const std::vector<std::string>& pieces);

/// Reads hexadecimal bytes with spaces between them.
Bytes hex(const std::string& text);
Bytes bytesOf(std::string_view text);
std::string textOf(ByteView bytes);

/// Gives the file `name` in the working folder these contents, and returns its path. It lies in memory.
std::string fileWith(const std::string& name, ByteView contents);

} // namespace Fuzz
