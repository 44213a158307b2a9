#pragma once

#include "Api/Devices/DevMgrExc.h"
#include "DeviceManager/SecondGeneration/Session/WQSession.h"
#include "DeviceManager/SecondGeneration/Settings/WQCodings.h"

#include <optional>
#include <utility>

/// What an accessor says to the device: the last column of WQAccessorList.inc. Each kind of exchange is a
/// struct whose `run` takes the link and the accessor's arguments, and runs inside `DM_xcptnet`.
namespace WQAccessors {

/// The session and the device that one call of an accessor is for.
struct Link {
    const WQSession& session;
    const WQSession::Target& target;

    WQPacket packet(WQMessageType type, uint16_t id, const Elements& elements = {}) const;
    DMResult ask(WQPacket& request) const { return session.ResponseX(request, target); }
    DMResult command(uint16_t id, const Elements& elements) const;
    bool listsSetting(uint16_t id) const { return session.isSettingInMetadata(target, id); }
    bool listsCommand(uint16_t id) const { return session.isCommandInMetadata(target, id); }
};

/// Hands the elements that follow the id to the coding. An answer that lacks one of them fails, and an
/// element of another type reads as zero.
template <typename Coding, typename... Out>
DMResult decode(const WQPacket& answer, Out&... out) {
    return [&]<typename... Wire>(Layout<Wire...>) {
        if (answer.getElementCount() <= static_cast<int>(sizeof...(Wire))) return DM_RESULT_FAIL;
        return [&]<size_t... kIndex>(std::index_sequence<kIndex...>) {
            return Coding::decode(WQConvert::get<Wire>(answer.getPayloadElement(kIndex + 1))..., out...);
        }
        (std::index_sequence_for<Wire...>{});
    }(typename Coding::Answer{});
}

/// Reads a setting. A failed exchange gives its own result.
template <uint16_t kId, typename Coding>
struct Read {
    static DMResult run(const Link& link, auto&... out) { return runWith({}, link, out...); }

    template <typename... Out>
    static DMResult runWith(const Elements& question, const Link& link, Out&... out) {
        WQPacket packet = link.packet(WQ_GET_SETTING, kId, question);
        const DMResult result = link.ask(packet);
        if (result == DM_RESULT_SUCCESS) return decode<Coding>(packet, out...);
        if constexpr (requires { Coding::kFill; }) ((out = static_cast<Out>(Coding::kFill)), ...);
        return result;
    }
};

/// Reads a setting of which there are several: the first argument goes out with the question.
template <uint16_t kId, typename Coding>
struct ReadSelected : Read<kId, Coding> {
    static DMResult run(const Link& link, auto& selector, auto&... out) {
        return Read<kId, Coding>::runWith({pWQ(selector)}, link, selector, out...);
    }
};

/// Performs a command.
template <uint16_t kId, typename Coding>
struct Write {
    static DMResult run(const Link& link, const auto&... value) {
        return link.command(kId, Coding::encode(value...));
    }
};

/// Tells whether the target has a command, without performing it.
template <uint16_t kId>
struct ListsCommand {
    static DMResult run(const Link& link, bool& isListed) {
        isListed = link.listsCommand(kId);
        return DM_RESULT_SUCCESS;
    }
};

// --- Phone lines ------------------------------------------------------------------------------------------
// A setting of a line has an id of its own in newer devices, and one id for all lines in older ones. The
// first that the target lists is used, and the other is never tried.

/// A failed exchange gives DM_RESULT_FAIL.
template <uint16_t kOwnId, uint16_t kSharedId, LineType kLine>
struct ReadPerLine {
    static DMResult run(const Link& link, auto& out) { return read(link, out).value_or(DM_RESULT_FAIL); }

    /// Returns nothing when the exchange fails.
    static std::optional<DMResult> read(const Link& link, auto& out) {
        const bool own = link.listsSetting(kOwnId);
        if (!own && !link.listsSetting(kSharedId)) return DM_RESULT_NOT_SUPPORTED;
        WQPacket packet = link.packet(WQ_GET_SETTING, own ? kOwnId : kSharedId);
        if (link.ask(packet) != DM_RESULT_SUCCESS) return std::nullopt;
        return own ? decode<Checked>(packet, out) : decode<OfLine<kLine>>(packet, out);
    }
};

template <uint16_t kOwnId, uint16_t kSharedId, LineType kLine>
struct WritePerLine {
    static DMResult run(const Link& link, int value) {
        if (link.listsCommand(kOwnId)) return Write<kOwnId, As<uint8_t>>::run(link, value);
        if (link.listsCommand(kSharedId)) return Write<kSharedId, OfLine<kLine>>::run(link, value);
        return DM_RESULT_NOT_SUPPORTED;
    }
};

/// Returns whether the target has the line, or nothing when the target does not say.
template <LineType kLine>
std::optional<bool> hasLine(const Link& link) {
    constexpr uint16_t kLines = 0x0F00;
    bool listed = false;
    if (Read<kLines, ListsLine<kLine>>::run(link, listed) != DM_RESULT_SUCCESS) return std::nullopt;
    return listed;
}

/// When the bandwidth cannot be read, it stores AUDIO_BANDWIDTH_UNKNOWN and returns DM_RESULT_NOT_SUPPORTED.
/// For a line that the device lacks, it returns the same result and leaves the output unchanged. An invalid
/// answer gives DM_RESULT_FAIL.
template <uint16_t kOwnId, uint16_t kSharedId, LineType kLine>
struct ReadBandwidth : ReadPerLine<kOwnId, kSharedId, kLine> {
    static DMResult run(const Link& link, AudioBandwidth& out) {
        if (hasLine<kLine>(link) == false) return DM_RESULT_NOT_SUPPORTED;
        AudioBandwidth value = AUDIO_BANDWIDTH_UNKNOWN;
        if (ReadBandwidth::read(link, value) == DM_RESULT_FAIL) return DM_RESULT_FAIL;
        out = value;
        return value == AUDIO_BANDWIDTH_UNKNOWN ? DM_RESULT_NOT_SUPPORTED : DM_RESULT_SUCCESS;
    }
};

/// A device that does not tell its lines counts as having this one when it has a bandwidth for it.
template <uint16_t kOwnId, uint16_t kSharedId, LineType kLine>
struct WriteBandwidth : WritePerLine<kOwnId, kSharedId, kLine> {
    static DMResult run(const Link& link, AudioBandwidth value) {
        std::optional<bool> present = hasLine<kLine>(link);
        AudioBandwidth current{};
        if (!present)
            present = ReadBandwidth<kOwnId, kSharedId, kLine>::run(link, current) != DM_RESULT_NOT_SUPPORTED;
        return *present ? WritePerLine<kOwnId, kSharedId, kLine>::run(link, value) : DM_RESULT_NOT_SUPPORTED;
    }
};

// --- Others -----------------------------------------------------------------------------------------------

DMResult readIdentity(const Link& link, uint16_t id, uint8_t* buffer, int32_t& length);
/// Logs that a serial number or a build code could not be read. It is an error only where the device has one.
void logIdentityFailure(const char* name, int32_t productId, DMResult result);

/// Reads a serial number or a build code, and logs it or the failure.
template <uint16_t kId>
struct ReadIdentity : Read<kId, Bytes<>> {
    static DMResult run(const Link& link, uint8_t* buffer, int32_t& length) {
        return readIdentity(link, kId, buffer, length);
    }
};

/// Passes a request to the attached device's signal processor; see `IDSPTuningCommand`.
struct Tuning {
    static constexpr uint16_t kId = 0x0301;
    static DMResult run(const Link& link, const uint8_t* request, uint32_t requestLength, uint8_t* answer,
                        uint32_t& answerLength, uint32_t timeoutMs);
};

struct Unsupported {
    static DMResult run(const Link&, const auto&...) { return DM_RESULT_NOT_SUPPORTED; }
};

/// Stores `kValue` in the last argument, and returns DM_RESULT_NOT_SUPPORTED.
template <auto kValue>
struct UnsupportedWith {
    static DMResult run(const Link&, auto& out) {
        out = kValue;
        return DM_RESULT_NOT_SUPPORTED;
    }
    static DMResult run(const Link& link, LineType, auto& out) { return run(link, out); }
};

} // namespace WQAccessors
