#include "tools/virtual-headset/WqResponder.h"

#include "tools/virtual-headset/WqIds.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace VirtualWq {

namespace {

constexpr uint16_t kFileStepDone = 0x8000;
constexpr uint16_t kFileStepFailed = 0x4000;

Packet event(Address address, uint16_t id, const Bytes& elements) {
    return {address, Event, join({u16(id), elements})};
}

/// Returns false when the arguments do not fit the setting.
bool store(Setting& setting, const Bytes& arguments) {
    if (!(setting.traits & Setting::PerLine)) {
        if (!arguments.empty()) setting.value = arguments;
        return !arguments.empty();
    }
    if (arguments.size() != 2 || arguments[0] + 2U >= setting.value.size()) return false;
    setting.value[arguments[0] + 2U] = arguments[1];
    return true;
}

std::string describeChange(const Node& node, const Setting& setting, const Bytes& arguments) {
    if (setting.id == Id::kLocks)
        return "the product locks " + std::to_string(numberAt(arguments, 0, 2)) + " of the settings of " +
               node.name;
    const std::string subject = "the product sets the " + setting.name + " of " + node.name;
    if (setting.traits & Setting::PerLine)
        return subject + " to " + std::to_string(arguments[1]) + " for line " + std::to_string(arguments[0]);
    const bool isNumber = arguments.size() <= 2 || arguments.size() == 4;
    return subject + " to " +
           (isNumber ? std::to_string(numberAt(arguments, 0, arguments.size())) : toHex(arguments));
}

} // namespace

WqResponder::WqResponder(std::function<void(const Bytes&)> sendReport, Say say,
                         std::function<void(const Packet&)> heard)
    : m_sendReport(std::move(sendReport)), m_say(std::move(say)), m_heard(std::move(heard)),
      m_lateSender([this] { sendWhenDue(); }) {}

WqResponder::~WqResponder() {
    {
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
    }
    m_changed.notify_all();
    m_lateSender.join();
}

Packet WqResponder::success(const Packet& request, const Bytes& elements) {
    if (request.isFileTransfer)
        return {request.address, request.type, join({u16(kFileStepDone | request.id()), elements}), true};
    return {request.address, request.type == GetSetting ? SettingValue : CommandDone,
            join({u16(request.id()), elements})};
}

Packet WqResponder::refusal(const Packet& request) {
    if (request.isFileTransfer)
        return {request.address, request.type, join({u16(kFileStepFailed | request.id()), u16(1)}), true};
    if (request.type == HostVersion) return {request.address, VersionRefused, {}};
    return {request.address, request.type == GetSetting ? SettingRefused : CommandRefused, u16(request.id())};
}

void WqResponder::take(const Bytes& report) {
    const std::optional<Packet> request = assemble(report);
    if (!request) return;
    const std::lock_guard taking(m_taking);
    if (m_heard) m_heard(*request);
    const std::optional<Fault> fault = faultFor(*request);
    const bool isRefused = fault && fault->effect == Fault::Refuse;
    Packets answers = isRefused ? Packets{refusal(*request)} : answer(*request);

    // The metadata, and what follows it, can have a fault of its own.
    const auto first = std::ranges::find(answers, Metadata, &Packet::type);
    const Packets rest(first, answers.end());
    answers.erase(first, answers.end());
    deliver(answers, fault);
    if (!rest.empty()) deliver(rest, fault ? fault : faultFor(rest.front()));
}

std::optional<Packet> WqResponder::assemble(const Bytes& report) {
    if (report.size() < 3) return {};
    const uint8_t index = report[1];
    const std::lock_guard lock(m_mutex);
    if (index == 1) m_request.clear();
    m_lastFragment = index == 1 || (m_lastFragment != 0 && index == m_lastFragment + 1) ? index : 0;
    if (m_lastFragment == 0) return {};
    m_request.insert(m_request.end(), report.begin() + 3, report.end());
    if (index != report[2]) return {};
    m_lastFragment = 0;
    return Packet::parse(m_request);
}

std::optional<Fault> WqResponder::faultFor(const Packet& packet) {
    const std::lock_guard lock(m_mutex);
    for (Fault& fault : m_faults) {
        if (fault.times == 0 || fault.type.value_or(packet.type) != packet.type) continue;
        if (fault.id.value_or(packet.id()) != packet.id()) continue;
        if (fault.address.value_or(packet.address) != packet.address) continue;
        if (fault.times > 0) --fault.times;
        return fault;
    }
    return {};
}

WqResponder::Packets WqResponder::answer(const Packet& request) {
    std::unique_lock lock(m_mutex);
    const std::vector<Hook> hooks = m_hooks;
    lock.unlock();
    for (auto hook = hooks.rbegin(); hook != hooks.rend(); ++hook)
        if (const std::optional<Packets> answers = (*hook)(request)) return *answers;
    if (!isReachable(request.address)) return {};
    if (request.isFileTransfer) return {refusal(request)};

    lock.lock();
    if (request.type == HostVersion) return metadata(request.address);
    if (request.type == GetSetting) return read(request);
    if (request.type != PerformCommand) return {};
    std::string sentence;
    const Packets answers = perform(request, sentence);
    lock.unlock();
    if (!sentence.empty()) m_say(sentence);
    return answers;
}

/// The version answer and the metadata. A node behind the root then tells what is connected to it, since the
/// product asks only the root for its ports.
WqResponder::Packets WqResponder::metadata(Address address) const {
    const Node& node = m_nodes.at(address).node;
    std::vector<uint16_t> commands = node.commands;
    std::vector<uint16_t> settings;
    std::vector<uint16_t> events = node.events;
    for (const Setting& setting : node.settings) {
        settings.push_back(setting.id);
        if (setting.command != 0) commands.push_back(setting.command);
        if (setting.traits & Setting::Announced) events.push_back(setting.command);
    }
    const Bytes lists =
        join({wordArray(commands), wordArray(settings), wordArray(events), byteArray(Bytes{})});
    Packets packets;
    packets.push_back({address, DeviceVersion, Bytes{node.lowestVersion, node.highestVersion}});
    packets.push_back({address, Metadata, lists});
    if (address != kRoot)
        for (const uint8_t port : portsInUse(address))
            packets.push_back(event(address, Id::kConnected, {port}));
    return packets;
}

WqResponder::Packets WqResponder::read(const Packet& request) const {
    const std::vector<Setting>& settings = m_nodes.at(request.address).node.settings;
    const auto setting = std::ranges::find(settings, request.id(), &Setting::id);
    if (setting == settings.end()) return {refusal(request)};
    // Unless a value is given for it, the connection status tells the nodes that are there.
    if (setting->id != Id::kConnections || !setting->value.empty()) return {success(request, setting->value)};
    const Bytes ports = byteArray(portsInUse(request.address));
    return {success(request, join({ports, ports, {0}}))};
}

WqResponder::Packets WqResponder::perform(const Packet& request, std::string& sentence) {
    Kept& kept = m_nodes.at(request.address);
    Node& node = kept.node;
    const auto setting = std::ranges::find(node.settings, request.id(), &Setting::command);
    if (request.id() != 0 && setting != node.settings.end()) {
        const Bytes arguments = request.arguments();
        if (!store(*setting, arguments)) return {refusal(request)};
        sentence = describeChange(node, *setting, arguments);
        Packets answers{success(request, setting->traits & Setting::Echoed ? arguments : Bytes{})};
        if (setting->traits & Setting::Announced)
            answers.push_back(event(request.address, request.id(), arguments));
        return answers;
    }
    if (std::ranges::find(node.commands, request.id()) == node.commands.end()) return {refusal(request)};
    if (request.id() == Id::kRestoreDefaults) {
        for (size_t i = 0; i < kept.defaults.size(); ++i)
            if (kept.defaults[i].command != 0 && kept.defaults[i].id != Id::kLocks)
                node.settings[i].value = kept.defaults[i].value;
        sentence = "the product restores the default settings of " + node.name;
    }
    return {success(request)};
}

Bytes WqResponder::portsInUse(Address address) const {
    Bytes ports;
    for (const auto& [other, kept] : m_nodes)
        if (other != kRoot && kept.isPresent && parentOf(other) == address) ports.push_back(portOf(other));
    return ports;
}

void WqResponder::deliver(const Packets& packets, const std::optional<Fault>& fault) {
    if (!fault || fault->effect == Fault::Refuse) {
        for (const Packet& packet : packets)
            send(packet.bytes());
        return;
    }
    const std::lock_guard lock(m_mutex);
    for (const Packet& packet : packets) {
        if (fault->effect == Fault::Hold) m_held.push_back(packet);
        if (fault->effect == Fault::Late) m_late.emplace(Clock::now() + fault->delay, packet);
    }
    m_changed.notify_all();
}

void WqResponder::sendWhenDue() {
    std::unique_lock lock(m_mutex);
    while (!m_isEnding) {
        if (m_late.empty()) {
            m_changed.wait(lock);
        } else if (const Clock::time_point due = m_late.begin()->first; Clock::now() < due) {
            m_changed.wait_until(lock, due);
        } else {
            const Bytes packet = m_late.extract(m_late.begin()).mapped().bytes();
            lock.unlock();
            send(packet);
            lock.lock();
        }
    }
}

void WqResponder::add(Address address, Node node) {
    const std::lock_guard lock(m_mutex);
    m_nodes[address] = {node, node.settings};
}

void WqResponder::connect(Address address, bool isConnected) {
    setPresent(address, isConnected);
    const Address parent = parentOf(address);
    if (isReachable(parent))
        sendEvent(isConnected ? Id::kConnected : Id::kDisconnected, {portOf(address)}, parent);
}

void WqResponder::setPresent(Address address, bool isPresent) {
    const std::lock_guard lock(m_mutex);
    m_nodes.at(address).isPresent = isPresent;
}

bool WqResponder::isReachable(Address address) const {
    const std::lock_guard lock(m_mutex);
    for (;; address = parentOf(address)) {
        const auto kept = m_nodes.find(address);
        if (kept == m_nodes.end() || !kept->second.isPresent) return false;
        if (address == kRoot) return true;
    }
}

Bytes WqResponder::value(uint16_t id, Address address) const {
    const std::lock_guard lock(m_mutex);
    const std::vector<Setting>& settings = m_nodes.at(address).node.settings;
    const auto setting = std::ranges::find(settings, id, &Setting::id);
    return setting == settings.end() ? Bytes{} : setting->value;
}

void WqResponder::setValue(uint16_t id, Bytes value, Address address) {
    const std::lock_guard lock(m_mutex);
    std::vector<Setting>& settings = m_nodes.at(address).node.settings;
    const auto setting = std::ranges::find(settings, id, &Setting::id);
    if (setting == settings.end())
        settings.push_back({id, std::move(value)});
    else
        setting->value = std::move(value);
}

void WqResponder::sendEvent(uint16_t id, const Bytes& elements, Address address) {
    send(event(address, id, elements).bytes());
}

void WqResponder::send(const Bytes& packet) {
    const std::lock_guard lock(m_sending);
    for (const Bytes& report : fragments(packet, kReportId, kReportLength))
        m_sendReport(report);
}

void WqResponder::addHook(Hook hook) {
    const std::lock_guard lock(m_mutex);
    m_hooks.push_back(std::move(hook));
}

void WqResponder::addFault(const Fault& fault) {
    const std::lock_guard lock(m_mutex);
    m_faults.push_back(fault);
}

void WqResponder::clearFaults() {
    const std::lock_guard lock(m_mutex);
    m_faults.clear();
}

void WqResponder::release() {
    const std::lock_guard taking(m_taking);
    std::unique_lock lock(m_mutex);
    const Packets held = std::exchange(m_held, {});
    lock.unlock();
    deliver(held, {});
}

void WqResponder::reset() {
    const std::lock_guard lock(m_mutex);
    m_lastFragment = 0;
    m_late.clear();
    m_held.clear();
}

} // namespace VirtualWq
