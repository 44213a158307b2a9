#include "Portico/FileInfo.h"

#include "Portico/BundleInfo.h"

#include <cstdint>
#include <cstring>
#include <elf.h>
#include <filesystem>
#include <fstream>

namespace {

/// Reads the record at `offset`. The bytes that lie past the end of the file are zero.
template <typename Record>
Record readAt(std::ifstream& file, std::uint64_t offset) {
    Record record{};
    file.clear();
    file.seekg(static_cast<std::streamoff>(offset));
    file.read(reinterpret_cast<char*>(&record), sizeof record);
    return record;
}

std::string textAt(std::ifstream& file, std::uint64_t offset) {
    struct Text {
        char bytes[64];
    };
    const Text text = readAt<Text>(file, offset);
    return std::string(text.bytes, strnlen(text.bytes, sizeof text.bytes));
}

/// Returns the text in the ELF section ".corvex_version", or an empty text when the file has none.
std::string moduleVersion(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    const auto header = readAt<Elf64_Ehdr>(file, 0);
    if (std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0 || header.e_ident[EI_CLASS] != ELFCLASS64)
        return {};
    const auto section = [&](unsigned index) {
        return readAt<Elf64_Shdr>(file, header.e_shoff + std::uint64_t(index) * sizeof(Elf64_Shdr));
    };
    const Elf64_Shdr names = section(header.e_shstrndx);
    for (unsigned index = 0; index < header.e_shnum; ++index) {
        const Elf64_Shdr candidate = section(index);
        if (textAt(file, names.sh_offset + candidate.sh_name) == ".corvex_version")
            return textAt(file, candidate.sh_offset);
    }
    return {};
}

} // namespace

std::string Corvex::FileInfo::getFileVersion(const std::string& path, const std::string& fallback) {
    std::error_code error;
    const std::string version = std::filesystem::is_directory(path, error)
                                    ? bundleInfo(path, "CFBundleVersion")
                                    : moduleVersion(path);
    return version.empty() ? fallback : version;
}
