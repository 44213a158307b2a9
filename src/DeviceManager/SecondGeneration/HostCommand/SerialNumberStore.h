#pragma once

#include "Portico/Clock.h"

#include <array>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>

/// The identities that a base tells of its headset over the HID pipe.
enum SerialNumberType : int32_t {
    SERIAL_NUMBER_HEADSET_QUELL_GUID = 0,
    SERIAL_NUMBER_HEADSET_SERIAL_NUMBER = 1,
    SERIAL_NUMBER_HEADSET_BUILD_CODE = 2,
};

/// Brings those identities from the report thread to whoever has asked for them, and keeps them. It may be
/// used from any thread.
class SerialNumberStore {
public:
    static constexpr int32_t kSize = 16;

    /// Takes kSize bytes.
    void put(SerialNumberType type, const uint8_t* bytes);
    /// Writes kSize bytes to `out` as soon as they are there. Returns false when they are not after `wait`.
    bool get(SerialNumberType type, uint8_t* out, Platform::Duration wait = {}) const;

private:
    mutable std::mutex m_mutex;
    mutable std::condition_variable m_changed;
    std::map<SerialNumberType, std::array<uint8_t, kSize>> m_numbers;
};
