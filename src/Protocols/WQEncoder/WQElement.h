#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <vector>

// The typed values that WQ packets are made of. Nothing in the codec locks: a stream, a packet and its
// elements belong to one thread at a time.

/// The bytes of one packet. Writing appends at the back; reading removes from the front.
class wq_deque : public std::deque<uint8_t> {
public:
    using deque::deque;

    /// Returns the first byte without removing it. Throws `std::runtime_error` when there is none.
    uint8_t pull_front() const;
};

/// Everything that goes on the wire.
class wq_serializable {
public:
    static constexpr int kRead = 0;
    static constexpr int kUnreadable = 1;

    virtual ~wq_serializable() = default;
    virtual void serialize(wq_deque& stream) const = 0;
    /// Returns kRead, or kUnreadable when the stream is too short.
    virtual int deserialize(wq_deque& stream) = 0;
    /// The number of bytes that `serialize` writes.
    virtual int getLength() const = 0;
};

using WQElementPtr = std::shared_ptr<wq_serializable>;

/// One value: a bool, an integer of 8 to 64 bits, a vector of uint8_t or of uint16_t, or a std::string.
/// Numbers are big-endian. Arrays and texts begin with a 16-bit count, and a character takes two bytes. One
/// that needs both of them is left out when a text is read.
///
/// A number or a text that the stream is too short for keeps its value; such an array is left empty.
template <typename T>
class WQElement final : public wq_serializable {
public:
    WQElement() = default;
    explicit WQElement(const T& initial) : value(initial) {}

    void serialize(wq_deque& stream) const override;
    int deserialize(wq_deque& stream) override;
    int getLength() const override;

    T value{};
};

// clang-format off
extern template class WQElement<bool>;
extern template class WQElement<int8_t>;
extern template class WQElement<uint8_t>;
extern template class WQElement<int16_t>;
extern template class WQElement<uint16_t>;
extern template class WQElement<int32_t>;
extern template class WQElement<uint32_t>;
extern template class WQElement<int64_t>;
extern template class WQElement<uint64_t>;
extern template class WQElement<std::vector<uint8_t>>;
extern template class WQElement<std::vector<uint16_t>>;
extern template class WQElement<std::string>;

/// The codes by which the id tables name element types. An int8_t has none.
enum WQTypeCode : uint32_t {
    WQ_BOOL = 1, WQ_UINT8, WQ_INT16, WQ_UINT16, WQ_INT32, WQ_UINT32, WQ_INT64, WQ_UINT64,
    WQ_BYTE_ARRAY, WQ_UINT16_ARRAY, WQ_TEXT,
};
// clang-format on

/// Returns an element of that type holding zero, false or nothing; an empty pointer for an unknown code.
WQElementPtr makeWQElement(int typeCode);

/// Returns a new element that holds a copy of the value.
template <typename T>
WQElementPtr pWQ(const T& value) {
    return std::make_shared<WQElement<T>>(value);
}

// clang-format off
inline WQElementPtr pWQBool  (const bool& value)                  { return pWQ(value); }
inline WQElementPtr pWQInt8  (const int8_t& value)                { return pWQ(value); }
inline WQElementPtr pWQUInt8 (const uint8_t& value)               { return pWQ(value); }
inline WQElementPtr pWQInt16 (const int16_t& value)               { return pWQ(value); }
inline WQElementPtr pWQUInt16(const uint16_t& value)              { return pWQ(value); }
inline WQElementPtr pWQInt32 (const int32_t& value)               { return pWQ(value); }
inline WQElementPtr pWQUInt32(const uint32_t& value)              { return pWQ(value); }
inline WQElementPtr pWQInt64 (const int64_t& value)               { return pWQ(value); }
inline WQElementPtr pWQUInt64(const uint64_t& value)              { return pWQ(value); }
inline WQElementPtr pWQString(const std::string& value)           { return pWQ(value); }
inline WQElementPtr pWQSArray(const std::vector<uint16_t>& value) { return pWQ(value); }
inline WQElementPtr pWQBArray(const std::vector<uint8_t>& value)  { return pWQ(value); }
// clang-format on

/// Takes values out of elements. Nothing is converted: an element of any other type counts as missing.
class WQConvert {
public:
    /// Points into the element; null when it is missing.
    template <typename T>
    static const T* find(const WQElementPtr& element) {
        const auto* const typed = dynamic_cast<const WQElement<T>*>(element.get());
        return typed ? &typed->value : nullptr;
    }

    /// `get` and the `get...Value` functions return zero, false or nothing when the element is missing.
    template <typename T>
    static T get(const WQElementPtr& element) {
        const T* const value = find<T>(element);
        return value ? *value : T{};
    }

    // clang-format off
    static bool                  getBoolValue  (const WQElementPtr& e) { return get<bool>(e); }
    static int8_t                getInt8Value  (const WQElementPtr& e) { return get<int8_t>(e); }
    static uint8_t               getUint8Value (const WQElementPtr& e) { return get<uint8_t>(e); }
    static int16_t               getInt16Value (const WQElementPtr& e) { return get<int16_t>(e); }
    static uint16_t              getUint16Value(const WQElementPtr& e) { return get<uint16_t>(e); }
    static int32_t               getInt32Value (const WQElementPtr& e) { return get<int32_t>(e); }
    static uint32_t              getUint32Value(const WQElementPtr& e) { return get<uint32_t>(e); }
    static int64_t               getInt64Value (const WQElementPtr& e) { return get<int64_t>(e); }
    static uint64_t              getUint64Value(const WQElementPtr& e) { return get<uint64_t>(e); }
    static std::string           getStringValue(const WQElementPtr& e) { return get<std::string>(e); }
    static std::vector<uint16_t> getSArrayValue(const WQElementPtr& e) { return get<std::vector<uint16_t>>(e); }
    static std::vector<uint8_t>  getBArrayValue(const WQElementPtr& e) { return get<std::vector<uint8_t>>(e); }
    // clang-format on
};
