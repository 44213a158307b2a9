#include "tools/virtual-headset/UpdatableWqDevice.h"

#include "tools/virtual-headset/WqIds.h"

#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace VirtualWq {

namespace {

constexpr uint16_t kReadyForUpdate = 0x0818;
constexpr uint16_t kProductId = 0x0A02;
constexpr uint16_t kSetId = 0x0A1D;
constexpr uint16_t kStackVersion = 0x0A1F;
constexpr uint16_t kSetIdWriteMode = 0x0A21;
constexpr uint16_t kSingleRemoteLock = 0x0A4C;

// In real time, whatever the product's clock does.
constexpr auto kTimeToLeave = 200ms;
constexpr auto kTimeOffTheAir = 800ms;
/// The product polls for this absence. It must not miss it on a busy computer, nor while it waits out one
/// time-out of `Platform::PatientWaits`.
constexpr auto kTimeOffTheBus = 4s;

Address headsetOf(const Model& model) {
    return model.nodes.contains(kHeadsetAddress) ? kHeadsetAddress : kRoot;
}

Model withUpdates(Model model) {
    if (headsetOf(model) != kRoot) model.nodes[kRoot].commands.push_back(kSingleRemoteLock);
    Node& headset = model.nodes[headsetOf(model)];
    WqStorage::declare(headset);
    headset.settings.insert(headset.settings.end(),
                            {{kReadyForUpdate, Bytes{1}},
                             {kStackVersion, fromHex("01 00 01 12 34")},
                             {kSetIdWriteMode, Bytes{0}, kSetIdWriteMode, "write mode of the set id"}});
    headset.commands.push_back(kSetId);
    return model;
}

} // namespace

UpdatableWqDevice::UpdatableWqDevice(const PlayOptions& options, const Model& model)
    : m_say(options.say), m_headset(headsetOf(model)),
      m_device(
          {options.socketPath, options.productId, [this](const std::string& sentence) { say(sentence); }},
          withUpdates(model),
          {.screen =
               [this](auto, const Bytes&) {
                   return m_headset == kRoot && hasDroppedOut() ? HidSocketDevice::Failed
                                                                : HidSocketDevice::Done;
               },
           .request = [this](const Packet& request) { hear(request); }}),
      m_restarter([this] { runAbsences(); }) {
    wq().setValue(kProductId, u16(options.productId));
    if (options.headsetProductId != 0) wq().setValue(kProductId, u16(options.headsetProductId), m_headset);
    wq().addHook([this](const Packet& request) { return answer(request); });
}

UpdatableWqDevice::~UpdatableWqDevice() {
    {
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
    }
    m_changed.notify_all();
    m_restarter.join();
    m_device.unplug();
}

void UpdatableWqDevice::plug() {
    unplug();
    const std::lock_guard plugging(m_plugMutex);
    m_device.plug();
}

void UpdatableWqDevice::unplug() {
    const std::lock_guard plugging(m_plugMutex);
    m_device.unplug();
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_absence, Absence::None) != Absence::None) wq().setPresent(m_headset, true);
    m_storage.abandonFile();
    m_changed.notify_all();
}

std::vector<PlayedDevice::Command> UpdatableWqDevice::commands() {
    return m_device.commands();
}

void UpdatableWqDevice::say(const std::string& sentence) const {
    if (m_say && !sentence.empty()) m_say(sentence);
}

// --- Requests ----------------------------------------------------------------------------------------------

void UpdatableWqDevice::hear(const Packet& request) {
    if (request.address != m_headset || !WqStorage::isStep(request)) return;
    std::unique_lock lock(m_mutex);
    m_steps.push_back(WqStorage::describe(request));
    const std::function<void()> action = m_steps.size() == m_actionAt ? m_action : nullptr;
    lock.unlock();
    if (action) action();
}

std::optional<WqResponder::Packets> UpdatableWqDevice::answer(const Packet& request) {
    if (request.address != m_headset || !wq().isReachable(m_headset)) return {};
    if (!request.isFileTransfer && request.type == PerformCommand && request.id() == kSetId)
        return takeSetId(request);

    std::unique_lock lock(m_mutex);
    if (WqStorage::isStep(request) && m_steps.size() == m_dropOutAt) {
        if (m_isLastObeyed) m_storage.take(request);
        WqResponder::Packets lastWords;
        leave(Absence::DropOut, lastWords);
        return lastWords;
    }
    std::optional<WqStorage::Outcome> outcome = m_storage.take(request);
    if (!outcome) return {};
    if (outcome->restarts) leave(Absence::Restart, outcome->answers);
    lock.unlock();
    say(outcome->sentence);
    return outcome->answers;
}

WqResponder::Packets UpdatableWqDevice::takeSetId(const Packet& request) {
    if (wq().value(kSetIdWriteMode, m_headset) != Bytes{1}) return {WqResponder::refusal(request)};
    wq().setValue(kSetId, request.arguments(), m_headset);
    say("its set id is " + toHex(request.arguments()));
    return {WqResponder::success(request)};
}

// --- Restarts and drop-outs --------------------------------------------------------------------------------

/// Needs the lock. A headset behind the base is gone at once, and the base says so.
void UpdatableWqDevice::leave(Absence absence, WqResponder::Packets& lastWords) {
    m_absence = absence;
    m_storage.abandonFile();
    m_changed.notify_all();
    if (m_headset == kRoot) return;
    wq().setPresent(m_headset, false);
    lastWords.push_back({kRoot, Event, join({u16(Id::kDisconnected), Bytes{portOf(m_headset)}})});
}

bool UpdatableWqDevice::hasDroppedOut() const {
    const std::lock_guard lock(m_mutex);
    return m_absence == Absence::DropOut;
}

/// A connection cannot end itself from inside a request, so this thread does that.
void UpdatableWqDevice::runAbsences() {
    std::unique_lock lock(m_mutex);
    while (!m_isEnding) {
        if (m_absence == Absence::None)
            m_changed.wait(lock);
        else
            finishAbsence(m_absence, lock);
    }
}

void UpdatableWqDevice::finishAbsence(Absence absence, std::unique_lock<std::mutex>& lock) {
    const auto isCalledOff = [&] { return m_isEnding || m_absence != absence; };
    const auto after = [&](std::chrono::milliseconds wait, Absence next, const std::function<void()>& step) {
        if (m_changed.wait_for(lock, wait, isCalledOff)) return false;
        lock.unlock();
        const std::lock_guard plugging(m_plugMutex);
        lock.lock();
        if (isCalledOff()) return false;
        m_absence = next;
        lock.unlock();
        try {
            step();
        } catch (const std::exception& error) {
            say(std::string(error.what()) + "; plug tries again");
        }
        lock.lock();
        return true;
    };
    if (m_headset == kRoot && !after(kTimeToLeave, absence, [this] { m_device.unplug(); })) return;
    if (absence == Absence::DropOut) return m_changed.wait(lock, isCalledOff);
    after(m_headset == kRoot ? kTimeOffTheBus : kTimeOffTheAir, Absence::None,
          [this] { m_headset == kRoot ? m_device.plug() : m_device.switchHeadset(true); });
}

// --- For tests ---------------------------------------------------------------------------------------------

Bytes UpdatableWqDevice::image() const {
    const std::lock_guard lock(m_mutex);
    return m_storage.image;
}

std::vector<WqStorage::Partition> UpdatableWqDevice::partitions() const {
    const std::lock_guard lock(m_mutex);
    return m_storage.partitions;
}

void UpdatableWqDevice::setPartitions(std::vector<WqStorage::Partition> partitions) {
    const std::lock_guard lock(m_mutex);
    m_storage.partitions = std::move(partitions);
}

std::vector<std::string> UpdatableWqDevice::steps() const {
    const std::lock_guard lock(m_mutex);
    return m_steps;
}

void UpdatableWqDevice::dropOutAt(size_t number, bool isObeyed) {
    const std::lock_guard lock(m_mutex);
    m_dropOutAt = number;
    m_isLastObeyed = isObeyed;
}

void UpdatableWqDevice::atReport(size_t number, std::function<void()> action) {
    const std::lock_guard lock(m_mutex);
    m_actionAt = number;
    m_action = std::move(action);
}

} // namespace VirtualWq
