#include "Protocols/WQEncoder/WQAddress.h"

#include <algorithm>
#include <array>
#include <memory>
#include <typeinfo>
#include <vector>
#include <zlib.h>

namespace {

uint8_t nibble(const std::vector<uint8_t>& bytes, size_t index) {
    return index % 2 == 0 ? bytes[index / 2] >> 4 : bytes[index / 2] & 0x0F;
}

size_t hopCount(const std::vector<uint8_t>& bytes) {
    size_t hops = 0;
    while (hops < 2 * bytes.size() && nibble(bytes, hops) != 0)
        ++hops;
    return hops;
}

} // namespace

void WQAddress::serialize(wq_deque& stream) const {
    stream.insert(stream.end(), m_bytes.begin(), m_bytes.end());
}

bool WQAddress::isEqual(const WQAddress* other) const {
    return other && typeid(*other) == typeid(*this) && other->m_bytes == m_bytes;
}

bool WQAddress::contains(const WQAddress* other) const {
    if (!other || typeid(*other) != typeid(*this) || other->m_bytes.size() != m_bytes.size()) return false;
    for (size_t hop = 0, hops = hopCount(m_bytes); hop < hops; ++hop)
        if (nibble(m_bytes, hop) != nibble(other->m_bytes, hop)) return false;
    return true;
}

uint32_t WQAddress::hash() const {
    return static_cast<uint32_t>(adler32_z(1, m_bytes.data(), m_bytes.size()));
}

bool WQAddress::ignorableAddress(const std::vector<uint8_t>& bytes) {
    // clang-format off
    static constexpr std::array<uint8_t, WQType1Address::kLength> kIgnored[] = {
        {0x21, 0x00},
        {0x24, 0x00},
        {0x23, 0x10},
        {0x22, 0x10},
    };
    // clang-format on
    return std::ranges::any_of(kIgnored,
                               [&](const auto& ignored) { return std::ranges::equal(ignored, bytes); });
}

void WQAddress::adjustAddress(std::vector<uint8_t>& bytes) {
    if (bytes.size() < WQType1Address::kLength || nibble(bytes, 0) != 0) return;
    bytes.resize(WQType1Address::kLength);
    for (size_t i = 0; i + 1 < bytes.size(); ++i)
        bytes[i] = static_cast<uint8_t>(bytes[i] << 4 | bytes[i + 1] >> 4);
    bytes.back() = 0;
}

std::shared_ptr<WQAddress> WQAddress::adjustAddress(const std::shared_ptr<WQAddress>& address) {
    std::shared_ptr<WQAddress> adjusted(address->clone());
    adjustAddress(adjusted->m_bytes);
    return adjusted;
}

bool WQAddress::adjustAddressWithPort(const std::vector<uint8_t>& address, uint8_t port,
                                      std::vector<uint8_t>& out) {
    if (address.empty()) return false;
    std::vector<uint8_t> route = address;
    adjustAddress(route);
    const size_t hops = hopCount(route);
    const size_t last = hops / 2;
    out.assign(route.begin(), route.begin() + last);
    const bool startsByte = hops % 2 == 0;
    if (last == route.size() || (startsByte && route[last] != 0)) return false;
    out.push_back(static_cast<uint8_t>(startsByte ? port << 4 : route[last] | (port & 0x0F)));
    out.resize(route.size());
    return true;
}

int WQType1Address::deserialize(wq_deque& stream) {
    if (stream.size() < kLength) return kUnreadable;
    m_bytes.assign(stream.begin(), stream.begin() + kLength);
    m_bytes.back() &= 0xF0;
    stream.erase(stream.begin(), stream.begin() + kLength - 1);
    return kRead;
}

int WQType2Address::deserialize(wq_deque& stream) {
    if (!stream.empty()) stream.pop_front();
    return kRead;
}
