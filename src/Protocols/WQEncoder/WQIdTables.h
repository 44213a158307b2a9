#pragma once

#include "Protocols/WQEncoder/WQElement.h"

#include <span>
#include <vector>

/// The elements that follow one id in a payload.
struct WQElementSchema {
    uint16_t id = 0;
    uint16_t count = 0;
    uint32_t types[20] = {}; ///< `WQTypeCode`s; those past `count` are 0
};

/// Returns the empty elements that the first row with this id names; none when there is no such row.
std::vector<WQElementPtr> getPayloadFromSchema(int id, const WQElementSchema* rows, int rowCount);

/// The layouts of what devices send. kWQHeadsetCallStatus has no row, because its length varies.
extern const std::span<const WQElementSchema> WQevents_out;
extern const std::span<const WQElementSchema> WQsettings_out;
extern const std::span<const WQElementSchema> WQcommands_out;
extern const std::span<const WQElementSchema> WQexceptions_out;
extern const std::span<const WQElementSchema> WQFileTransfer_in;

/// The setting and the event whose payload is a uint16 count and then records of four elements: a uint8
/// port, a uint8 and two texts. A packet holds the whole records only, which may be fewer than the count.
constexpr uint16_t kWQHeadsetCallStatus = 0x0E22;

/// The ids that the host knows. Whatever else a device announces is never used.
extern const std::span<const uint16_t> WQsettings_in;
extern const std::span<const uint16_t> WQcommands_in;
extern const std::span<const uint16_t> WQevents_in;
