#include "tests/Support/Usb/SimulatedBluetoothModule.h"

#include "tools/virtual-headset/DescriptorBuilder.h"

#include <cstdlib>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

using Reply = SimulatedUsbDevice::Reply;

namespace {

constexpr uint8_t kSignOn = 0x8D;
constexpr uint8_t kSwitchReport = 7;
/// The words of a command packet.
enum : size_t { kType, kLength, kSequence, kVariable, kStatus, kKey, kKeyLength, kStores, kValue };

std::string hex(uint16_t number) {
    std::ostringstream text;
    text << std::hex << number;
    return text.str();
}

} // namespace

void SimulatedBluetoothModule::powerOn() {
    const auto held = lock();
    unplug();
    isInHidMode = isFlashComplete;
    mode = isFlashComplete ? Mode::RunTime : Mode::Dfu;
    replug();
}

void SimulatedBluetoothModule::powerOff() {
    m_switcher.stop();
    unplug();
}

SimulatedUsbDevice::Description SimulatedBluetoothModule::describe() {
    if (isFlashComplete && !flash.empty()) release = releaseOfImage.value_or(release);
    Description description = SimulatedDfuDevice::describe();
    if (!isInHidMode) return description;
    description.descriptors.resize(18);
    description.descriptors[16] = 1;
    description.strings = {{1, serialNumber}};
    for (const uint8_t byte : bytesOf("09 02 12 00 01 01 00 80 32 09 04 00 00 00 03 00 00 00"))
        description.descriptors.push_back(byte);
    description.drivers = {{0, "usbhid"}};
    return description;
}

void SimulatedBluetoothModule::driverChanged(uint8_t interface, bool bound) {
    if (interface != 0) return;
    if (bound) {
        joinHidBus();
    } else if (m_hid) {
        m_hid->stopServing();
        m_hid.reset();
    }
}

bool SimulatedBluetoothModule::joinHidBus() {
    const auto held = lock();
    const char* const socket = std::getenv("TESSEL_HID_SOCKET");
    if (m_hid || !isInHidMode || staysOffHidBus || !socket) return true;

    using B = DescriptorBuilder;
    B reports(0xFFA0, 3);
    reports.buttons(B::Input, 1, {0xB7}).buttons(B::Output, 2, {kSignOn});
    if (hasFirstSwitch)
        reports.buttons(B::Feature, kSwitchReport, {0x08});
    else
        reports.page(0xFFA2).buttons(B::Output, kSwitchReport, {0x98});
    const auto answer = [this](HidSocketDevice::Request, HidSocketDevice::Report& report) {
        if (report.size() < 2 || report[0] != kSwitchReport || report[1] != 1) return HidSocketDevice::Done;
        m_switcher.post([this] {
            const auto held = lock();
            if (!step("switch")) return;
            isInHidMode = false;
            replug();
        });
        return HidSocketDevice::Done;
    };
    try {
        m_hid = std::make_unique<HidSocketDevice>(
            socket,
            HidSocketDevice::Description{vendorId, productId, release, locationId(), "Module", "Corvex",
                                         serialNumber, reports.build()},
            answer);
    } catch (const std::runtime_error&) {
        return false;
    }
    return true;
}

bool SimulatedBluetoothModule::step(const std::string& name) {
    steps.push_back(name);
    if (onStep) onStep(name);
    return isPlugged();
}

bool SimulatedBluetoothModule::reset() {
    if (!step("reset") || isInHidMode) return false;
    if (!SimulatedDfuDevice::reset()) isInHidMode = resetsToMiss-- <= 0;
    return true;
}

void SimulatedBluetoothModule::downloadBegins() {
    keys = defaultKeys;
}

Reply SimulatedBluetoothModule::control(const Platform::UsbSetup& setup, Bytes& data) {
    if (isInHidMode) return Reply::Stall;
    if (setup.requestType == 0x20) return mode == Mode::RunTime ? command(data) : Reply::Stall;
    const bool isStep = setup.requestType == 0x21 && (setup.request == kDetach || setup.request == kDnload);
    if (isStep && !step(setup.request == kDetach ? "detach" : "block")) return Reply::Stall;
    return SimulatedDfuDevice::control(setup, data);
}

Reply SimulatedBluetoothModule::command(const Bytes& frame) {
    if (frame.size() < 22 || frame[0] != 0x00 || frame[1] != 0xFC || frame[2] != frame.size() - 3 ||
        frame[3] != 0xC2)
        return Reply::Stall;
    std::vector<uint16_t> packet;
    for (size_t i = 4; i + 1 < frame.size(); i += 2)
        packet.push_back(static_cast<uint16_t>(frame[i] | frame[i + 1] << 8));
    if (packet[kLength] != packet.size()) return Reply::Stall;
    packet[kStatus] = obey(packet) ? 0 : 3;
    if (!isPlugged()) return Reply::Stall;
    if (packet[kType] == 2 && silentKeys.contains(packet[kKey])) return Reply::Done;
    packet[kType] = 1;
    packet[kLength] = static_cast<uint16_t>(packet.size());

    Bytes event{0xFF, static_cast<uint8_t>(2 * packet.size() + 1), 0xC2};
    for (const uint16_t word : packet)
        event.insert(event.end(), {static_cast<uint8_t>(word), static_cast<uint8_t>(word >> 8)});
    sendInterrupt(kEventEndpoint, bytesOf("0E 04 01 00 FC 00")); // "command complete" comes first
    sendInterrupt(kEventEndpoint, event);
    if (repeatsAnswers) sendInterrupt(kEventEndpoint, event);
    return Reply::Done;
}

bool SimulatedBluetoothModule::obey(std::vector<uint16_t>& packet) {
    const uint16_t key = packet[kKey];
    if (packet[kType] == 2) {
        if (!step("write " + hex(key)) || unwritableKeys.contains(key) || packet[kStores] != 1) return false;
        keys[key].assign(packet.begin() + kValue, packet.begin() + kValue + packet[kKeyLength]);
        return true;
    }
    Keys readable = keys;
    if (!address.empty()) readable[1] = address;
    if (!readable.contains(key) || unreadableKeys.contains(key)) return false;
    const std::vector<uint16_t>& words = readable[key];
    packet[kKeyLength] = static_cast<uint16_t>(words.size());
    if (packet[kVariable] == 0x3006) return true;
    if (!step("read " + hex(key)) || packet[kStores] != 7) return false;
    packet.resize(kValue);
    packet.insert(packet.end(), words.begin(), words.end() - keysCutShort.count(key));
    return true;
}
