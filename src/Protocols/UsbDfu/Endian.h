#pragma once

#include <cstddef>
#include <cstdint>

inline uint16_t xj_EndianReadLittleU16(const uint8_t* bytes, size_t offset) {
    return static_cast<uint16_t>(bytes[offset] | bytes[offset + 1] << 8);
}

inline uint32_t xj_EndianReadLittleU32(const uint8_t* bytes, size_t offset) {
    return xj_EndianReadLittleU16(bytes, offset) | uint32_t{xj_EndianReadLittleU16(bytes, offset + 2)} << 16;
}

inline void xj_EndianWriteLittleU16(uint8_t* bytes, size_t offset, uint16_t value) {
    bytes[offset] = static_cast<uint8_t>(value);
    bytes[offset + 1] = static_cast<uint8_t>(value >> 8);
}

inline void xj_EndianWriteLittleU32(uint8_t* bytes, size_t offset, uint32_t value) {
    xj_EndianWriteLittleU16(bytes, offset, static_cast<uint16_t>(value));
    xj_EndianWriteLittleU16(bytes, offset + 2, static_cast<uint16_t>(value >> 16));
}
