#include "tests/Support/VirtualWqDevice.h"

#include "Portico/Clock.h"
#include "tests/Support/Eventually.h"
#include "tools/virtual-headset/SecondGenerationUsages.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

using namespace VirtualWq;

namespace {

std::string socketPath() {
    const char* const path = std::getenv("TESSEL_HID_SOCKET");
    if (!path) throw std::logic_error("the virtual bus must be made before the device");
    return path;
}

bool startsWith(const Bytes& bytes, const Bytes& start) {
    return bytes.size() >= start.size() && std::equal(start.begin(), start.end(), bytes.begin());
}

} // namespace

template <typename Item>
void VirtualWqDevice::record(std::vector<Item>& items, Item item) {
    const std::lock_guard lock(m_mutex);
    items.push_back(std::move(item));
}

VirtualWqDevice::VirtualWqDevice(Model model, uint16_t productId)
    : m_device(
          {socketPath(), productId, [this](const std::string& sentence) { record(m_sentences, sentence); }},
          std::move(model),
          {[this](Request kind, const Bytes& report) { return screen(kind, report); },
           [this](uint8_t usage, uint16_t value) { record(m_outputs, std::pair(usage, value)); },
           [this](const Packet& request) { record(m_requests, request); }}) {
    static std::atomic<uint32_t> location = 0x02100000;
    m_device.description().locationId = location++;
}

void VirtualWqDevice::plug() {
    VirtualBus::whenListening([this] { m_device.plug(); });
}

std::wstring VirtualWqDevice::path() {
    return VirtualBus::pathOf(m_device.description(), Usage::kPage, 3);
}

void VirtualWqDevice::type(const std::string& line) {
    if (!obey(m_device.commands(), line)) throw std::invalid_argument("unknown command: " + line);
}

void VirtualWqDevice::answer(const std::string& requestStart, std::vector<std::string> packets) {
    wq().addHook([this, start = fromHex(requestStart), packets = std::move(packets)](const Packet& request) {
        if (!startsWith(request.bytes(), start)) return std::optional<WqResponder::Packets>();
        for (const std::string& packet : packets)
            sendPacket(packet);
        return std::optional(WqResponder::Packets());
    });
}

void VirtualWqDevice::answerLate(std::chrono::milliseconds delay, Fault fault) {
    fault.effect = Fault::Late;
    fault.delay = std::chrono::ceil<std::chrono::milliseconds>(Platform::realDuration(delay));
    wq().addFault(fault);
}

void VirtualWqDevice::answerWith(Request kind, Status status) {
    const std::lock_guard lock(m_mutex);
    m_status[kind] = status;
}

VirtualWqDevice::Status VirtualWqDevice::screen(Request kind, const Bytes& report) {
    const std::lock_guard lock(m_mutex);
    if (kind == HidSocketDevice::OutputReport || kind == HidSocketDevice::SetFeature)
        m_written.push_back({kind, report, std::chrono::steady_clock::now()});
    return m_status.contains(kind) ? m_status[kind] : HidSocketDevice::Done;
}

std::vector<Packet> VirtualWqDevice::requests() const {
    const std::lock_guard lock(m_mutex);
    return m_requests;
}

std::vector<std::string> VirtualWqDevice::packets() const {
    std::vector<std::string> texts;
    for (const Packet& request : requests())
        texts.push_back(toHex(request.bytes()));
    return texts;
}

std::vector<VirtualDevice::Written> VirtualWqDevice::written() const {
    const std::lock_guard lock(m_mutex);
    return m_written;
}

std::vector<uint16_t> VirtualWqDevice::outputs(uint8_t usage) const {
    const std::lock_guard lock(m_mutex);
    std::vector<uint16_t> values;
    for (const auto& [written, value] : m_outputs)
        if (written == usage) values.push_back(value);
    return values;
}

bool VirtualWqDevice::hasSaid(const std::string& words) const {
    const std::lock_guard lock(m_mutex);
    return std::ranges::any_of(m_sentences,
                               [&](const std::string& said) { return said.find(words) != said.npos; });
}

void VirtualWqDevice::forget() {
    const std::lock_guard lock(m_mutex);
    m_requests.clear();
    m_written.clear();
    m_outputs.clear();
    m_sentences.clear();
}

bool VirtualWqDevice::waitForPacket(const std::string& start) const {
    const auto matches = [bytes = fromHex(start)](const Packet& request) {
        return startsWith(request.bytes(), bytes);
    };
    return eventually([&] { return std::ranges::any_of(requests(), matches); });
}

bool VirtualWqDevice::waitForReport(const Bytes& start) const {
    const auto matches = [&](const VirtualDevice::Written& each) { return startsWith(each.report, start); };
    return eventually([&] { return std::ranges::any_of(written(), matches); });
}

bool VirtualWqDevice::waitForOutput(uint8_t usage, uint16_t value) const {
    return eventually([&] { return std::ranges::count(outputs(usage), value) != 0; });
}

bool VirtualWqDevice::says(const std::string& words) const {
    return eventually([&] { return hasSaid(words); });
}
