#include "Utility/Unzipper.h"

#include <minizip/unzip.h>
#include <span>
#include <zlib.h>

namespace Corvex {
namespace {

constexpr size_t kNameSize = 1024;
constexpr size_t kCopyChunk = 10240;

/// The classic protection of zip archives. Debian's minizip is built without it.
class ZipDecryption {
public:
    explicit ZipDecryption(const std::string& password) {
        for (const char character : password)
            update(static_cast<uint8_t>(character));
    }

    void decrypt(char* data, size_t length) {
        for (char& byte : std::span(data, length)) {
            const uint32_t key = (m_keys[2] & 0xFFFF) | 2;
            byte = static_cast<char>(byte ^ (key * (key ^ 1) >> 8));
            update(static_cast<uint8_t>(byte));
        }
    }

private:
    void update(uint8_t byte) {
        const z_crc_t* const table = get_crc_table();
        const auto addTo = [table](uint32_t key, uint32_t next) {
            return static_cast<uint32_t>(table[(key ^ next) & 0xFF]) ^ key >> 8;
        };
        m_keys[0] = addTo(m_keys[0], byte);
        m_keys[1] = (m_keys[1] + (m_keys[0] & 0xFF)) * 134775813 + 1;
        m_keys[2] = addTo(m_keys[2], m_keys[1] >> 24);
    }

    uint32_t m_keys[3] = {0x12345678, 0x23456789, 0x34567890};
};

/// Unpacks a stream of zlib without its header, piece by piece.
class Inflater {
public:
    Inflater() { inflateInit2(&m_stream, -MAX_WBITS); }
    ~Inflater() { inflateEnd(&m_stream); }
    Inflater(const Inflater&) = delete;
    Inflater& operator=(const Inflater&) = delete;

    bool unpack(char* data, size_t length, const Unzipper::Write& write) {
        m_stream.next_in = reinterpret_cast<Bytef*>(data);
        m_stream.avail_in = static_cast<uInt>(length);
        std::array<char, kCopyChunk> output;
        do {
            m_stream.next_out = reinterpret_cast<Bytef*>(output.data());
            m_stream.avail_out = output.size();
            const int result = inflate(&m_stream, Z_NO_FLUSH);
            if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR) return false;
            if (!write(output.data(), output.size() - m_stream.avail_out)) return false;
        } while (m_stream.avail_out == 0);
        return true;
    }

private:
    z_stream m_stream{};
};

} // namespace

Unzipper::Unzipper(const std::string& archive) : m_file(unzOpen64(archive.c_str())) {}

Unzipper::~Unzipper() {
    if (m_file) unzClose(m_file);
}

bool Unzipper::first() {
    return m_file && unzGoToFirstFile(m_file) == UNZ_OK;
}

bool Unzipper::next() {
    return unzGoToNextFile(m_file) == UNZ_OK;
}

std::optional<Unzipper::Entry> Unzipper::entry() const {
    // minizip does not terminate a name that fills its buffer.
    char name[kNameSize] = "", extra[kNameSize] = "", comment[kNameSize] = "";
    constexpr uLong kLongest = kNameSize - 1;
    unz_file_info64 info{};
    if (unzGetCurrentFileInfo64(m_file, &info, name, kLongest, extra, kLongest, comment, kLongest) != UNZ_OK)
        return {};
    return Entry{name, info.uncompressed_size, static_cast<uint32_t>(info.crc), (info.flag & 1) != 0};
}

bool Unzipper::read(const Entry& entry, const std::string& password, const Write& write) {
    if (entry.isProtected) return !password.empty() && readProtected(entry, password, write);
    if (unzOpenCurrentFile(m_file) != UNZ_OK) return false;
    const bool copied = readPlain(entry.size, write);
    // Closing is what tells of a wrong checksum.
    return unzCloseCurrentFile(m_file) == UNZ_OK && copied;
}

bool Unzipper::readPlain(uint64_t left, const Write& write) {
    std::array<char, kCopyChunk> chunk;
    while (left > 0) {
        const auto wanted = static_cast<unsigned>(std::min<uint64_t>(left, chunk.size()));
        const int length = unzReadCurrentFile(m_file, chunk.data(), wanted);
        if (length <= 0 || !write(chunk.data(), static_cast<size_t>(length))) return false;
        left -= static_cast<uint64_t>(length);
    }
    return true;
}

bool Unzipper::readProtected(const Entry& entry, const std::string& password, const Write& write) {
    constexpr int kAsStored = 1;
    int method = 0, level = 0;
    if (unzOpenCurrentFile2(m_file, &method, &level, kAsStored) != UNZ_OK) return false;

    uint64_t size = 0;
    uLong checksum = crc32(0, nullptr, 0);
    const Write writeChecked = [&](const char* data, size_t length) {
        size += length;
        checksum = crc32(checksum, reinterpret_cast<const Bytef*>(data), static_cast<uInt>(length));
        return size <= entry.size && write(data, length);
    };

    ZipDecryption decryption(password);
    Inflater inflater;
    std::array<char, kCopyChunk> chunk;
    size_t header = 12; // random bytes before the data
    bool isSound = true;
    int length = 0;
    while (isSound && (length = unzReadCurrentFile(m_file, chunk.data(), chunk.size())) > 0) {
        const auto received = static_cast<size_t>(length);
        decryption.decrypt(chunk.data(), received);
        const size_t skipped = std::min(std::exchange(header, 0), received);
        char* const data = chunk.data() + skipped;
        isSound = method == Z_DEFLATED ? inflater.unpack(data, received - skipped, writeChecked)
                                       : writeChecked(data, received - skipped);
    }
    unzCloseCurrentFile(m_file);
    return isSound && length == 0 && size == entry.size && checksum == entry.checksum;
}

} // namespace Corvex
