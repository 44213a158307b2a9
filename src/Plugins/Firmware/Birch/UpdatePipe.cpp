#include "Plugins/Firmware/Birch/UpdatePipe.h"

#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <boost/endian/conversion.hpp>

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

namespace {

// Where requests and answers have their fields, in bytes.
constexpr size_t kReportIdAt = 0;
constexpr size_t kCommandAt = 1;
constexpr size_t kSequenceAt = 2;
constexpr size_t kLengthAt = 3; ///< of a request
constexpr size_t kStatusAt = 3; ///< of an answer
constexpr size_t kAddressAt = 4;
constexpr size_t kDataAt = 8;

constexpr size_t kLeastReportSize = kDataAt + 2;
constexpr size_t kNoSuchReport = 0xFFFF;
constexpr size_t kLargestBlock = 254; ///< its length is even, and must fit one byte
constexpr uint8_t kGoodStatuses[] = {0, 1, 14};
constexpr int kCommandWaitMs = 30000;
constexpr int kBlockWaitMs = 10000;

using OwnedUsage = std::unique_ptr<IDeviceUsage, IDisposableDeleter>;

bool fail(const std::string& text) {
    LOG_ERROR("Birch: " + text);
    return false;
}

std::string hex(size_t value) {
    return "0x" + ConvertTo<std::string>::From(static_cast<int>(value), base::hex);
}

void dump_buffer(const std::string& prefix, std::span<const uint8_t> bytes) {
    LOG_INFO(prefix + bcdtostr_spaced(bytes.data(), static_cast<uint32_t>(2 * bytes.size())) + ".");
}

IDeviceAttributes* attributesOf(IDevice& device) {
    IDeviceAttributes* attributes = nullptr;
    device.getDeviceAttributes(&attributes);
    return attributes;
}

bool findPipe(IDeviceAttributes& attributes, ReportType type, uint8_t& id) {
    const OwnedUsage usage(attributes.GetDeviceUsage(type));
    return usage &&
           usage->GetReportID(kSecondGenerationPage, VendorUsage::kCommandReport, id) == DM_RESULT_SUCCESS;
}

size_t evenLength(UpdatePipe::Image block) {
    return block.size() + block.size() % 2;
}

} // namespace

bool UpdatePipe::switch_to_dfu(IDevice& device) {
    if (!open(device)) return false;
    if (!send_command(Exit)) return fail("Exit DFU failed");
    return send_command(Enter) || fail("Enter DFU failed");
}

bool UpdatePipe::open(IDevice& device) {
    IDeviceAttributes* const attributes = attributesOf(device);
    if (!attributes) return fail("Device attributes is not found");
    uint8_t inputId = 0;
    if (!findPipe(*attributes, ReportTypeOutput, m_outputReportId))
        return fail("Output HID pipe data usage is not found");
    if (!findPipe(*attributes, ReportTypeInput, inputId))
        return fail("Input HID pipe data usage is not found");
    const DeviceCaps* const caps = attributes->GetDeviceCaps();
    if (!caps) return fail("Device caps is not found");
    const size_t size = attributes->GetReportBufferSizeForUsage(
        kSecondGenerationPage, VendorUsage::kCommandReport, ReportTypeOutput);
    if (caps->OutputReportByteLength == 0 || caps->InputReportByteLength == 0 || size < kLeastReportSize ||
        size == kNoSuchReport)
        return fail("HID pipe report size is invalid");

    m_device = &device;
    m_request.resize(size);
    m_capacity = std::min((size - kDataAt) / 2 * 2, kLargestBlock);
    const std::lock_guard lock(m_mutex);
    m_inputReportId = inputId;
    return true;
}

bool UpdatePipe::write_firmware(Image image, const Progress& progress) {
    if (!send_command(Init)) return fail("Init DFU failed");
    return forEachBlock(image, progress, [this](size_t address, Image block) {
        init_output_report(Write, address, evenLength(block));
        std::ranges::copy(block, &m_request[kDataAt]);
        dump_buffer("Birch::init_output_report_with_dfu_data, address: " + hex(address) + ", buffer >>> ",
                    m_request);
        return exchange(kBlockWaitMs);
    });
}

bool UpdatePipe::verify_firmware(Image image, const Progress& progress) {
    return forEachBlock(image, progress, [this](size_t address, Image block) {
        init_output_report(Read, address, evenLength(block));
        if (!exchange(kBlockWaitMs)) return false;
        const bool isWhole = m_answer.size() >= kDataAt + block.size();
        return (isWhole && std::ranges::equal(block, Image(m_answer).subspan(kDataAt, block.size()))) ||
               fail("Verification failed");
    });
}

void UpdatePipe::reset_device() {
    init_output_report(Reset);
    write_output_report();
}

bool UpdatePipe::send_command(Command command) {
    init_output_report(command);
    return exchange(kCommandWaitMs, command != Exit);
}

bool UpdatePipe::forEachBlock(Image image, const Progress& progress,
                              const std::function<bool(size_t, Image)>& step) {
    for (size_t offset = 0; offset < image.size(); offset += m_capacity) {
        const Image block = image.subspan(offset, std::min(image.size() - offset, m_capacity));
        if (!step(offset, block)) return false;
        progress(offset + block.size());
    }
    return true;
}

// --- One exchange ------------------------------------------------------------------------------------------

void UpdatePipe::init_output_report(Command command, size_t address, size_t length) {
    std::ranges::fill(m_request, 0);
    m_request[kReportIdAt] = m_outputReportId;
    m_request[kCommandAt] = command;
    m_request[kSequenceAt] = m_sequence++;
    m_request[kLengthAt] = static_cast<uint8_t>(length);
    boost::endian::store_little_u32(&m_request[kAddressAt], static_cast<uint32_t>(address));
}

bool UpdatePipe::exchange(int milliseconds, bool comparesSequence) {
    m_answered.Reset();
    if (!write_output_report()) return false;
    if (!read_input_report(milliseconds)) return fail("Read input report for DFU command response is failed");
    return verify_input_report(comparesSequence) ||
           fail("Verify input report for DFU command response is failed");
}

bool UpdatePipe::write_output_report() {
    const OwnedUsage output(attributesOf(*m_device)->GetDeviceUsage(ReportTypeOutput));
    return output &&
           output->WriteReport(m_request.data(), static_cast<int>(m_request.size())) == DM_RESULT_SUCCESS;
}

void UpdatePipe::onDataReceived(const ReportDataEventArgs& report) {
    const Image bytes(report.data, report.length);
    {
        const std::lock_guard lock(m_mutex);
        if (bytes.empty() || bytes[kReportIdAt] != m_inputReportId) return;
        m_received.assign(bytes.begin(), bytes.end());
    }
    dump_buffer("Birch::onDataReceived <<< ", bytes);
    m_answered.Set();
}

bool UpdatePipe::read_input_report(int milliseconds) {
    m_answered.WaitOne(milliseconds);
    const std::lock_guard lock(m_mutex);
    m_answer = std::exchange(m_received, {});
    return m_answer.size() > kStatusAt;
}

bool UpdatePipe::verify_input_report(bool comparesSequence) const {
    const auto isEchoed = [this](size_t at, const std::string& field) {
        return m_answer[at] == m_request[at] ||
               fail("Bad response from device: " + field + " do not match, out: " + hex(m_request[at]) +
                    ", in: " + hex(m_answer[at]));
    };
    if (!isEchoed(kReportIdAt, "report ID") || !isEchoed(kCommandAt, "command")) return false;
    if (comparesSequence && !isEchoed(kSequenceAt, "sequence number")) return false;
    return std::ranges::count(kGoodStatuses, m_answer[kStatusAt]) != 0 ||
           fail("command: " + hex(m_answer[kCommandAt]) +
                " failed with response code: " + hex(m_answer[kStatusAt]));
}
