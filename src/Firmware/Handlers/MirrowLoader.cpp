#include "Firmware/Handlers/MirrowLoader.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/ReportDataEventArgs.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/Clock.h"

#include <boost/crc.hpp>

#include <algorithm>
#include <chrono>
#include <memory>
#include <utility>

using namespace std::chrono_literals;

namespace Mirrow {

namespace {

enum Framing : uint8_t { Start = 0x01, End = 0x04, Escape = 0x10 };
enum ReportId : uint8_t { LoaderReport = 0x00, FirmwareReport = 0x20 };
enum Code : uint8_t {
    Busy = 0x14,
    AskState = 0x50,
    EnterBootloader = 0x51,
    AskVersion = 0x83,
    DeviceReady = 0xF1,
    HostReady = 0xF2,
    UpdateEnded = 0xF3,
};

constexpr size_t kLongestRecord = 1024;
constexpr size_t kAnswerIndex = 3; ///< in the firmware's replies
constexpr const char* kUnknownResponse = "Update unknown response";

// clang-format off
constexpr std::pair<uint8_t, const char*> kRecordTexts[] = {
    {0,   "Record success"},
    {2,   "Record Flash operation Failed"},
    {4,   "Record header checksum error"},
    {8,   "Record Wrong image signature"},
    {16,  "Record PSOC data failure"},
    {17,  "Record unknown error"},
    {18,  "Record CRC does not match"},
    {255, "Record frame CRC failure"},
};
constexpr const char* kUpdateTexts[] = {
    "Update success",
    "Update image checksum failure",
    "Update image signature failure",
    "Update battery low",
    "Update unknown error",
    "Update image download response not found",
};
// clang-format on

OwnedDevice findAtPort(IDeviceManager* manager, eProductID productId, bool filter,
                       const std::wstring& portOf) {
    OwnedDevice found =
        DFUHelper::DFUDevice::detail::findAtPort(manager, kCorvexVendorId, productId, filter, portOf);
    if (!found) LOG_INFO("Requested Mirrow device not found: %x, %x", kCorvexVendorId, productId);
    return found;
}

OwnedDevice findAt(IDeviceManager* manager, const std::wstring& path) {
    IDevice* device = nullptr;
    if (path.empty())
        LOG_ERROR("Device path not provided.");
    else if (!manager)
        LOG_ERROR("Device manager not provided.");
    else if (const DMResult result = manager->getDevice(path.c_str(), &device))
        LOG_ERROR("getDevice returns %s", DMResultName(result));
    else if (!device)
        LOG_ERROR("Requested Mirrow device not found.");
    return OwnedDevice(device);
}

} // namespace

// --- Frames ------------------------------------------------------------------------------------------------

uint16_t calculate_crc(ByteView data) {
    return boost::crc<16, 0x1021, 0, 0, false, false>(data.data(), data.size());
}

Bytes add_escapes(ByteView body) {
    Bytes frame{Start};
    for (const uint8_t byte : body) {
        if (byte == Start || byte == End || byte == Escape) frame.push_back(Escape);
        frame.push_back(byte);
    }
    frame.push_back(End);
    return frame;
}

Bytes remove_escapes(ByteView frame) {
    Bytes body;
    for (size_t at = 0; at < frame.size(); ++at) {
        if (frame[at] == Start || frame[at] == End) continue;
        if (frame[at] != Escape || ++at < frame.size()) body.push_back(frame[at]);
    }
    return body;
}

size_t get_frame_length(ByteView data) {
    bool isEscaped = false;
    for (size_t at = 0; at < data.size(); ++at) {
        if (data[at] == End && !isEscaped) return at + 1;
        if (data[at] == Escape) isEscaped = !isEscaped;
        if (data[at] == Start || data[at] == End) isEscaped = false;
    }
    return data.size();
}

std::vector<ByteView> splitRecords(ByteView file) {
    std::vector<ByteView> records;
    while (!file.empty()) {
        size_t end = 1;
        while (end < file.size() && file[end] != End)
            end += file[end] == Escape ? 2 : 1;
        if (file.front() != Start || end >= std::min(file.size(), kLongestRecord)) return {};
        records.push_back(file.first(end + 1));
        file = file.subspan(end + 1);
    }
    return records;
}

const char* to_string(RecordResponse response) {
    for (const auto& [code, text] : kRecordTexts)
        if (code == static_cast<uint8_t>(response)) return text;
    return kUnknownResponse;
}

const char* to_string(UpdateResponse response) {
    const auto code = static_cast<size_t>(response);
    return code < std::size(kUpdateTexts) ? kUpdateTexts[code] : kUnknownResponse;
}

// --- UsbHid ------------------------------------------------------------------------------------------------

UsbHid::UsbHid(OwnedDevice device) : m_device(std::move(device)) {
    if (!m_device) return;
    const DeviceDecorator parts(m_device.get());
    if (const DeviceCaps* const caps = parts.getDeviceAttributes()->GetDeviceCaps()) {
        m_outputReportLength = caps->OutputReportByteLength;
        m_reader = GetReportReader(parts.getDevicePath(), caps->InputReportByteLength);
    } else {
        LOG_ERROR("No input report length found.");
    }
    if (m_reader && m_reader->StartRead(this) == 0) return;
    LOG_ERROR("Unable to initialise report reader.");
    m_reader.reset();
}

void UsbHid::OnReportDataReceived(const ReportDataEventArgs& args) {
    Reply reply{};
    if (args.length > 1)
        std::copy_n(args.data + 1, std::min<size_t>(args.length - 1, reply.size()), reply.data());
    const std::lock_guard lock(m_replyMutex);
    m_replies.push_back(reply);
    m_replied.notify_all();
}

std::optional<UsbHid::Reply> UsbHid::Read() {
    std::unique_lock lock(m_replyMutex);
    if (!Platform::waitFor(m_replied, lock, 2s, [this] { return !m_replies.empty(); })) {
        LOG_WARN("Uh oh - timeout without any data.");
        return {};
    }
    const Reply reply = m_replies.front();
    m_replies.pop_front();
    return reply;
}

bool UsbHid::Write(uint8_t reportId, ByteView data) {
    if (!IsOpen() || m_outputReportLength < 2) {
        LOG_ERROR("No output report length found.");
        return false;
    }
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> output(
        DeviceDecorator(m_device.get()).getDeviceAttributes()->GetDeviceUsage(ReportTypeOutput));
    while (!data.empty()) {
        const size_t count = std::min(m_outputReportLength - 1, data.size());
        Bytes report(m_outputReportLength);
        report[0] = reportId;
        std::copy_n(data.data(), count, &report[1]);
        data = data.subspan(count);
        const DMResult result =
            output ? output->WriteReport(report.data(), static_cast<int>(report.size())) : DM_RESULT_FAIL;
        if (result == DM_RESULT_SUCCESS) continue;
        LOG_ERROR("Exit write_raw_output with result: %s", DMResultName(result));
        LOG_ERROR("Write failed.");
        return false;
    }
    return true;
}

// --- Loader ------------------------------------------------------------------------------------------------

Loader::Loader(IDeviceManager* manager, eProductID productId, bool filter, const std::wstring& portOf)
    : m_hid(findAtPort(manager, productId, filter, portOf)) {}

Loader::Loader(IDeviceManager* manager, const std::wstring& path) : m_hid(findAt(manager, path)) {}

std::string Loader::GetVersion() {
    const auto reply = command(FirmwareReport, AskVersion) ? m_hid.Read() : std::nullopt;
    if (!reply) return {};
    const auto text = reply->begin() + kAnswerIndex;
    return {text, std::find(text, reply->end(), 0)};
}

DeviceState Loader::CheckDeviceState() {
    if (!command(FirmwareReport, AskState)) return DeviceState::Busy;
    const auto reply = m_hid.Read();
    return reply && (*reply)[kAnswerIndex] == Busy ? DeviceState::Busy : DeviceState::Ready;
}

bool Loader::EnableBootloader() {
    return command(FirmwareReport, EnterBootloader);
}

bool Loader::CheckForDeviceReady() {
    const auto reply = m_hid.Read();
    return reply && reply->front() == DeviceReady;
}

bool Loader::SendHostReady() {
    return command(LoaderReport, HostReady);
}

bool Loader::WriteRecord(ByteView frame) {
    ++m_openRecords;
    return RepeatRecord(frame);
}

bool Loader::RepeatRecord(ByteView frame) {
    return m_hid.Write(LoaderReport, frame);
}

RecordResponse Loader::GetRecordResponse() {
    const auto reply = m_hid.Read();
    return reply ? recordResponseIn(*reply) : RecordResponse::NoReply;
}

RecordResponse Loader::recordResponseIn(const UsbHid::Reply& reply) {
    const Bytes body = remove_escapes({reply.data(), get_frame_length(reply)});
    const bool isSound =
        body.size() >= 4 && calculate_crc({body.data(), body.size() - 2}) == (body[2] | body[3] << 8);
    const RecordResponse response = isSound ? RecordResponse{body[1]} : RecordResponse::WrongCrc;
    if (response == RecordResponse::Success) --m_openRecords;
    return response;
}

UpdateResponse Loader::GetUpdateResponse() {
    auto reply = m_hid.Read();
    for (; reply && reply->front() == Start; reply = m_hid.Read())
        recordResponseIn(*reply);
    if (!reply) return UpdateResponse::NoReply;
    return reply->front() == UpdateEnded ? UpdateResponse{(*reply)[1]} : UpdateResponse::OtherReply;
}

} // namespace Mirrow
