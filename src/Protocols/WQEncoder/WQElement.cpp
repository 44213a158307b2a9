#include "Protocols/WQEncoder/WQElement.h"

#include <stdexcept>
#include <type_traits>

namespace {

template <typename Number>
void put(wq_deque& stream, Number number) {
    for (int shift = 8 * (sizeof(Number) - 1); shift >= 0; shift -= 8)
        stream.push_back(static_cast<uint8_t>(static_cast<uint64_t>(number) >> shift));
}

/// The stream must hold enough bytes.
template <typename Number>
Number take(wq_deque& stream) {
    uint64_t bits = 0;
    for (size_t i = 0; i < sizeof(Number); ++i) {
        bits = bits << 8 | stream.pull_front();
        stream.pop_front();
    }
    return static_cast<Number>(bits);
}

/// What one entry of an array or a text is on the wire. A character is widened with its sign.
template <typename Sequence>
using Entry =
    std::conditional_t<std::is_same_v<Sequence, std::string>, int16_t, typename Sequence::value_type>;

using Count = uint16_t;

/// Whether a text can hold the character. One byte comes with or without its sign.
constexpr bool isOneByte(int character) {
    return character >= INT8_MIN && character <= UINT8_MAX;
}

} // namespace

uint8_t wq_deque::pull_front() const {
    if (empty()) throw std::runtime_error("WQ Packet is empty.");
    return front();
}

template <typename T>
void WQElement<T>::serialize(wq_deque& stream) const {
    if constexpr (std::is_integral_v<T>) {
        put(stream, value);
    } else {
        put(stream, static_cast<Count>(value.size()));
        for (const auto entry : value)
            put<Entry<T>>(stream, static_cast<std::make_signed_t<typename T::value_type>>(entry));
    }
}

template <typename T>
int WQElement<T>::deserialize(wq_deque& stream) {
    if constexpr (std::is_integral_v<T>) {
        if (stream.size() < sizeof(T)) return kUnreadable;
        value = take<T>(stream);
    } else {
        if (stream.size() < sizeof(Count)) return kUnreadable;
        if constexpr (!std::is_same_v<T, std::string>) value.clear();
        const size_t count = take<Count>(stream);
        if (stream.size() < count * sizeof(Entry<T>)) return kUnreadable;
        value.clear();
        for (size_t i = 0; i < count; ++i) {
            const auto entry = take<Entry<T>>(stream);
            if (!std::is_same_v<T, std::string> || isOneByte(entry))
                value.push_back(static_cast<typename T::value_type>(entry));
        }
    }
    return kRead;
}

template <typename T>
int WQElement<T>::getLength() const {
    if constexpr (std::is_integral_v<T>)
        return sizeof(T);
    else
        return static_cast<int>(sizeof(Count) + value.size() * sizeof(Entry<T>));
}

template class WQElement<bool>;
template class WQElement<int8_t>;
template class WQElement<uint8_t>;
template class WQElement<int16_t>;
template class WQElement<uint16_t>;
template class WQElement<int32_t>;
template class WQElement<uint32_t>;
template class WQElement<int64_t>;
template class WQElement<uint64_t>;
template class WQElement<std::vector<uint8_t>>;
template class WQElement<std::vector<uint16_t>>;
template class WQElement<std::string>;

WQElementPtr makeWQElement(int typeCode) {
    // clang-format off
    switch (typeCode) {
    case WQ_BOOL:         return pWQBool({});
    case WQ_UINT8:        return pWQUInt8({});
    case WQ_INT16:        return pWQInt16({});
    case WQ_UINT16:       return pWQUInt16({});
    case WQ_INT32:        return pWQInt32({});
    case WQ_UINT32:       return pWQUInt32({});
    case WQ_INT64:        return pWQInt64({});
    case WQ_UINT64:       return pWQUInt64({});
    case WQ_BYTE_ARRAY:   return pWQBArray({});
    case WQ_UINT16_ARRAY: return pWQSArray({});
    case WQ_TEXT:         return pWQString({});
    default:              return nullptr;
    }
    // clang-format on
}
