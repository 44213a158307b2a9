#pragma once

#include "tools/virtual-headset/WqResponder.h"

#include <optional>
#include <string>
#include <vector>

namespace VirtualWq {

/// The file store and the partitions of a second-generation headset. It takes both forms of the file
/// transfer: the named one into the target partition, and the one that knows its file by the size. It is not
/// locked.
class WqStorage {
public:
    struct Partition {
        uint16_t content; ///< kFree, kFirmware or a language
        uint16_t version;
        uint16_t number;
    };
    static constexpr uint16_t kFree = 0;
    static constexpr uint16_t kFirmware = 0x8002;
    static constexpr uint32_t kHandle = 7;

    struct Outcome {
        WqResponder::Packets answers;
        std::string sentence = {}; ///< what a person would like to know
        bool restarts = false;
    };

    /// Adds the ids that `take` serves to the node's metadata.
    static void declare(Node& node);
    /// Whether the request changes the storage or belongs to a transfer.
    static bool isStep(const Packet& request);
    /// Such a request in short: "open", "write 400@800", "send 102@0" without acknowledgement, "remove 409".
    static std::string describe(const Packet& step);
    /// The refusal of a block, with the offset from which the headset wants the data again.
    static Packet writeError(const Packet& block, uint32_t offset);

    /// Nothing for a request that is not about the storage.
    std::optional<Outcome> take(const Packet& request);
    /// The connection has ended. A file stays open, but closing it then throws it away.
    void abandonFile() { m_isAbandoned = true; }

    // clang-format off
    /// Their numbers differ from their indexes.
    std::vector<Partition> partitions = {
        {kFirmware, 1, 3},
        {0x409,     1, 2},
        {0x40C,     1, 1},
    };
    // clang-format on
    Bytes image; ///< the last file that has arrived whole

private:
    Outcome transfer(const Packet& request);
    Outcome write(const Packet& request);
    Outcome close(const Packet& request);
    Outcome perform(const Packet& request);
    Packet tellPartition(const Packet& request) const;

    std::optional<Bytes> m_file; ///< while it is open for writing
    bool m_isAbandoned = false;
    std::optional<uint16_t> m_target;
};

} // namespace VirtualWq
