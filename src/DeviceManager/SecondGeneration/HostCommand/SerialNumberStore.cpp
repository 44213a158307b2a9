#include "DeviceManager/SecondGeneration/HostCommand/SerialNumberStore.h"

#include <algorithm>
#include <mutex>

void SerialNumberStore::put(SerialNumberType type, const uint8_t* bytes) {
    const std::lock_guard lock(m_mutex);
    std::copy_n(bytes, kSize, m_numbers[type].begin());
    m_changed.notify_all();
}

bool SerialNumberStore::get(SerialNumberType type, uint8_t* out, Platform::Duration wait) const {
    std::unique_lock lock(m_mutex);
    if (!Platform::waitFor(m_changed, lock, wait, [&] { return m_numbers.contains(type); })) return false;
    std::ranges::copy(m_numbers.at(type), out);
    return true;
}
