#include "tools/virtual-headset/HeadsetSettings.h"

#include <algorithm>
#include <bit>
#include <string>
#include <string_view>
#include <utility>

namespace {

using Report = HeadsetSettings::Report;

constexpr size_t kCommandLength = 64;

// The second byte of a command report and of its answer. The third is the length of the data, except for the
// serial numbers, whose 16 bytes follow at once.
enum Code : uint8_t {
    SetPassword = 0x10,
    GetPassword = 0x11,
    SetLocks = 0x15,
    GetLocks = 0x16,
    GetBaseSerialNumber = 'P',
    GetHeadsetSerialNumber = 'R',
};

/// Two bits of a feature report.
struct Field {
    uint8_t reportId;
    int shift;
    const char* name;
};

// clang-format off
constexpr Field kFields[] = {
    {HeadsetSettings::RingTones, 0, "desk phone's ring tone"},
    {HeadsetSettings::RingTones, 2, "computer's ring tone"},
    {HeadsetSettings::RingTones, 4, "mobile phone's ring tone"},
    {HeadsetSettings::RingTones, 6, "mute tone"},
    {HeadsetSettings::Volumes,   0, "system tone volume"},
    {HeadsetSettings::Volumes,   2, "desk phone's ring volume"},
    {HeadsetSettings::Volumes,   4, "computer's ring volume"},
    {HeadsetSettings::Volumes,   6, "mute tone volume"},
    {HeadsetSettings::Volumes,   8, "mobile phone's ring volume"},
};
// clang-format on

template <typename Data>
Report answerWith(Report head, const Data& data) {
    head.insert(head.end(), data.begin(), data.end());
    head.resize(kCommandLength);
    return head;
}

size_t countBits(const Report& bytes) {
    size_t count = 0;
    for (const uint8_t byte : bytes)
        count += static_cast<size_t>(std::popcount(byte));
    return count;
}

} // namespace

void HeadsetSettings::describe(DescriptorBuilder& builder) {
    using B = DescriptorBuilder;
    builder.value(B::Input, Commands, 0x30, 8, kCommandLength - 1)
        .value(B::Output, Commands, 0x30, 8, kCommandLength - 1)
        .value(B::Feature, RingTones, 0xC8, 8)
        .value(B::Feature, Volumes, 0xC2, 10)
        .buttons(B::Feature, Protection, {0x66});
}

std::optional<Report> HeadsetSettings::readFeature(uint8_t id) const {
    if (id == RingTones) return Report{id, static_cast<uint8_t>(m_ringTones)};
    if (id == Volumes)
        return Report{id, static_cast<uint8_t>(m_volumes), static_cast<uint8_t>(m_volumes >> 8)};
    if (id == Protection) return Report{id, !m_password.empty()};
    return {};
}

bool HeadsetSettings::writeFeature(const Report& report) {
    const bool isTones = report.size() >= 2 && report[0] == RingTones;
    if (!isTones && !(report.size() >= 3 && report[0] == Volumes)) return false;
    const auto after = static_cast<uint16_t>(isTones ? report[1] : report[1] | report[2] << 8);
    const uint16_t before = std::exchange(isTones ? m_ringTones : m_volumes, after);
    for (const Field& field : kFields)
        if (field.reportId == report[0] && ((before ^ after) >> field.shift & 3) != 0)
            m_say(std::string("the product sets the ") + field.name + " to " +
                  std::to_string(after >> field.shift & 3));
    return true;
}

std::optional<Report> HeadsetSettings::perform(const Report& report) {
    if (report.size() < 3) return {};
    const uint8_t code = report[1];
    Report data(report.begin() + 3, report.end());
    data.resize(std::min<size_t>(data.size(), report[2]));
    switch (code) {
    case SetPassword:
        data.erase(std::find(data.begin(), data.end(), 0), data.end());
        m_password = data;
        m_say(data.empty() ? "the product removes the password" : "the product sets a password");
        return {};
    case SetLocks:
        data.resize(m_lockWord.size());
        m_lockWord = data;
        m_say("the product locks " + std::to_string(countBits(data)) + " of the settings");
        return {};
    case GetPassword:
        return answerWith({Commands, code, static_cast<uint8_t>(m_password.size())}, m_password);
    case GetLocks:
        return answerWith({Commands, code, static_cast<uint8_t>(m_lockWord.size())}, m_lockWord);
    case GetBaseSerialNumber:
        return answerWith({Commands, code}, std::string_view("VIRTUALSTAND0001"));
    case GetHeadsetSerialNumber:
        return answerWith({Commands, code}, std::string_view("VIRTUALHEADSET01"));
    default:
        return {};
    }
}
