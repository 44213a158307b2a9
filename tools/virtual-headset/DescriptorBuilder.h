#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <utility>
#include <vector>

/// Writes the HID report descriptor of a device with one top-level collection. Reports are filled up to whole
/// bytes at the end.
class DescriptorBuilder {
public:
    enum Kind : uint8_t { Input = 0x80, Output = 0x90, Feature = 0xB0 };

    DescriptorBuilder(uint16_t usagePage, uint8_t usage) {
        item(0x04, usagePage, 2);
        item(0x08, usage, 1);
        item(0xA0, 0x01, 1); // an application collection
    }

    /// The usage page of what follows.
    DescriptorBuilder& page(uint16_t usagePage) {
        item(0x04, usagePage, 2);
        return *this;
    }

    /// One-bit controls, the first one in the lowest bit. Report id 0 means a device without report ids.
    DescriptorBuilder& buttons(Kind kind, uint8_t reportId, std::initializer_list<uint8_t> usages) {
        for (const uint8_t usage : usages)
            item(0x08, usage, 1);
        field(kind, reportId, 1, static_cast<uint32_t>(usages.size()), kVariable);
        return *this;
    }

    /// A number of `bits` bits, or `count` of them under one usage.
    DescriptorBuilder& value(Kind kind, uint8_t reportId, uint8_t usage, uint32_t bits, uint32_t count = 1) {
        item(0x08, usage, 1);
        field(kind, reportId, bits, count, kVariable);
        return *this;
    }

    std::vector<uint8_t> build() {
        for (const auto& [report, bits] : m_bits)
            if (bits % 8 != 0) field(report.first, report.second, 8 - bits % 8, 1, kConstant);
        m_bytes.push_back(0xC0);
        return m_bytes;
    }

private:
    static constexpr uint8_t kConstant = 0x01;
    static constexpr uint8_t kVariable = 0x02;

    /// `size` is 1, 2 or 4 data bytes.
    void item(uint8_t prefix, uint32_t value, int size) {
        m_bytes.push_back(static_cast<uint8_t>(prefix | (size == 4 ? 3 : size)));
        for (int i = 0; i < size; ++i)
            m_bytes.push_back(static_cast<uint8_t>(value >> (8 * i)));
    }

    void field(Kind kind, uint8_t reportId, uint32_t bits, uint32_t count, uint8_t flags) {
        if (reportId != 0) item(0x84, reportId, 1);
        item(0x14, 0, 1);
        item(0x24, bits < 31 ? (1U << bits) - 1 : 0x7FFFFFFF, 4);
        item(0x74, bits, 1);
        item(0x94, count, 2);
        item(kind, flags, 1);
        m_bits[{kind, reportId}] += bits * count;
    }

    std::vector<uint8_t> m_bytes;
    std::map<std::pair<Kind, uint8_t>, uint32_t> m_bits;
};
