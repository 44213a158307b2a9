#include "Protocols/CxAudioHidLib/SRecords.h"

#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string_view>

namespace CxAudio {
namespace {

constexpr uint32_t kLevel = LogLevel::kRecords;
constexpr size_t kLongestLine = 524;
/// The address and the checksum, which a record's byte count includes.
constexpr uint32_t kOverhead = 5;

uint8_t checksumOf(uint32_t address, std::span<const uint8_t> data) {
    uint32_t sum = data.size() + kOverhead + address + (address >> 8) + (address >> 16) + (address >> 24);
    for (const uint8_t byte : data)
        sum += byte;
    return static_cast<uint8_t>(~sum);
}

Status checkLineEnd(std::string_view rest, const SRecordDialect& dialect) {
    const bool hasReturn = rest.starts_with('\r');
    rest.remove_prefix(hasReturn);
    if (rest.starts_with('\n') && (dialect.takesCrLf || !hasReturn)) rest.remove_prefix(1);
    if (rest.empty()) return Status::Ok;
    LogNumber(kLevel, dialect.name + "(tail detected)", static_cast<uint8_t>(rest[0]));
    return Status::InvalidPatchFile;
}

Status parse(std::string_view line, const SRecordDialect& dialect, SRecord& record) {
    const auto refuse = [&](const char* reason) {
        LogMessage(kLevel, dialect.name + "(" + reason + ")");
        return Status::InvalidPatchFile;
    };
    const auto takeNumber = [&](size_t digits, uint32_t& value) {
        const bool isNumber = GetHexNumber(line, digits, value);
        line.remove_prefix(isNumber ? digits : 0);
        return isNumber;
    };
    if (line.size() < 2 || (line[0] != 'S' && line[0] != 's') || (line[1] != '3' && line[1] != '7'))
        return refuse("invalid 'S'");
    record.isEnd = line[1] == '7';
    if (record.isEnd) return Status::Ok;
    line.remove_prefix(2);

    uint32_t count = 0, value = 0;
    if (!takeNumber(2, count)) return refuse("invalid size part");
    if (count < kOverhead) return refuse("size is too small");
    if (!takeNumber(8, record.address)) return refuse("invalid Address part");
    while (record.data.size() < count - kOverhead) {
        if (!takeNumber(2, value)) return refuse("invalid Payload part");
        record.data.push_back(static_cast<uint8_t>(value));
    }
    if (!takeNumber(2, value)) return refuse("invalid Checksum part");
    if (const uint8_t expected = checksumOf(record.address, record.data); value != expected) {
        LogNumber2(kLevel, dialect.name + "(Bad Checksum)", value, expected);
        return Status::InvalidPatchFile;
    }
    return checkLineEnd(line, dialect);
}

Status readFile(const char* path, const std::string& name,
                const std::function<Status(const char*)>& takeLine) {
    const auto refuse = [&](const char* call, Status status) {
        LogMessage(kLevel, name + "::" + call);
        return status;
    };
    std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path, "rbe"), std::fclose);
    if (!file) return refuse("fopen", Status::FileOpenError);
    for (char line[kLongestLine + 1]; std::fgets(line, sizeof line, file.get());)
        CX_TRY(takeLine(line));
    if (std::ferror(file.get())) return refuse("fgets", Status::FileReadError);
    return std::fclose(file.release()) == 0 ? Status::Ok : refuse("fclose", Status::FileCloseError);
}

class ChunkBuilder {
public:
    Status add(const SRecord& record) {
        if (record.data.empty()) return Status::Ok;
        constexpr size_t kLongestEnd = 3 + sizeof kSentinel;
        const bool isNew = m_image.ChunkCount == 0 || record.address != m_image.NextAddress;
        const size_t needed =
            (isNew ? kLongestEnd + sizeof(MemoryChunk) : 0) + record.data.size() + kLongestEnd;
        if (used() + needed > kSize) return Status::InvalidPatchFile;
        if (isNew) open(record.address);
        m_image.Position = std::copy(record.data.begin(), record.data.end(), m_image.Position);
        m_image.CurrentChunk->PayloadSize += record.data.size();
        m_image.NextAddress = record.address + record.data.size();
        return Status::Ok;
    }

    /// Hands the buffer over.
    ChunkImage finish() {
        close("HandleS37Records::Closing final memory chunk");
        m_image.Buffer = m_buffer.release();
        return m_image;
    }

private:
    static constexpr uint32_t kSize = 262144;
    static constexpr uint8_t kSentinel[] = {0xDE, 0xAD, 0xBE, 0xEF};

    size_t used() const { return m_image.Position - m_buffer.get(); }

    void open(uint32_t address) {
        close("HandleS37Records::Closing memory chunk");
        auto* const chunk = new (m_image.Position) MemoryChunk{nullptr, address, 0};
        if (m_image.CurrentChunk) m_image.CurrentChunk->Next = chunk;
        m_image.CurrentChunk = chunk;
        m_image.Position = chunk->payload();
        ++m_image.ChunkCount;
        LogNumber(kLevel, "HandleS37Records::Opening new memory chunk", address);
    }

    void close(const char* label) {
        if (!m_image.CurrentChunk) return;
        m_image.Position = std::copy_n(kSentinel, sizeof kSentinel, m_image.Position + (-used() & 3));
        LogNumber(kLevel, label, m_image.CurrentChunk->PayloadSize);
    }

    std::unique_ptr<uint8_t[]> m_buffer = std::make_unique<uint8_t[]>(kSize);
    ChunkImage m_image{.Position = m_buffer.get(), .BufferSize = kSize};
};

} // namespace

Status readSRecords(const SRecordSource& source, const SRecordDialect& dialect,
                    const std::function<Status(const SRecord&)>& take) {
    if (!source.isValid()) return Status::InvalidOperation;
    const auto takeLine = [&](const char* line) {
        SRecord record;
        Status status = parse(line, dialect, record);
        if (status == Status::Ok) status = take(record);
        if (status != Status::Ok) LogMessage(kLevel, line);
        return status;
    };
    if (source.path) return readFile(source.path, dialect.name, takeLine);
    for (const char* line : std::span(source.lines, source.lineCount))
        CX_TRY(takeLine(line ? line : ""));
    return Status::Ok;
}

std::string formatSRecord(uint32_t address, std::span<const uint8_t> data) {
    std::string line = "S3";
    const auto append = [&](int digits, uint32_t value) {
        char text[9];
        line.append(text, std::snprintf(text, sizeof text, "%0*X", digits, value));
    };
    append(2, data.size() + kOverhead);
    append(8, address);
    for (const uint8_t byte : data)
        append(2, byte);
    append(2, checksumOf(address, data));
    return line;
}

Status HandleS37Records(uint32_t options, const SRecordSource& source, ChunkImage* image,
                        uint32_t imageSize) {
    LogNumber(kLevel, "HandleS37Records(options)", options);
    const bool buildsChunks = options & PatchOption::kBuildChunks;
    ChunkBuilder builder;
    const Status status = readSRecords(source, {"HandleS37Records", false}, [&](const SRecord& record) {
        return buildsChunks ? builder.add(record) : Status::Ok;
    });
    if (status == Status::Ok && buildsChunks && image && imageSize >= sizeof image->Buffer) {
        const ChunkImage built = builder.finish();
        std::memcpy(image, &built, std::min<size_t>(imageSize, sizeof built));
    }
    LogMessage(kLevel, "HandleS37Records(end)");
    return status;
}

} // namespace CxAudio
