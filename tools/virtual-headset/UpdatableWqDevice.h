#pragma once

#include "tools/virtual-headset/InterruptibleDevice.h"
#include "tools/virtual-headset/SecondGenerationDevice.h"
#include "tools/virtual-headset/WqStorage.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace VirtualWq {

/// A second-generation device whose headset takes firmware, language packs and a set id. The headset is the
/// one behind the base where the model has one, and otherwise the device itself. It goes away, for a restart
/// or in a drop-out, by leaving the base or the bus. Its reports are the steps of `WqStorage`.
///
/// The operations may be called from any thread but the device's own.
class UpdatableWqDevice final : public InterruptibleDevice {
public:
    UpdatableWqDevice(const PlayOptions& options, const Model& model);
    ~UpdatableWqDevice() override;

    /// It also switches a headset on that has dropped out.
    void plug() override;
    void unplug() override;
    std::vector<Command> commands() override;

    Bytes image() const override;
    void dropOutAt(size_t number, bool isObeyed = false) override;
    void atReport(size_t number, std::function<void()> action) override;

    /// A hook added here sees the steps first.
    WqResponder& wq() { return m_device.wq(); }
    /// What it tells the bus at the next `plug`.
    HidSocketDevice::Description& description() { return m_device.description(); }
    Address headset() const { return m_headset; }
    std::vector<WqStorage::Partition> partitions() const;
    void setPartitions(std::vector<WqStorage::Partition> partitions);
    /// All that the product has sent, as `WqStorage::describe` writes them.
    std::vector<std::string> steps() const;

private:
    enum class Absence { None, Restart, DropOut };

    void hear(const Packet& request);
    std::optional<WqResponder::Packets> answer(const Packet& request);
    WqResponder::Packets takeSetId(const Packet& request);
    void leave(Absence absence, WqResponder::Packets& lastWords);
    void runAbsences();
    void finishAbsence(Absence absence, std::unique_lock<std::mutex>& lock);
    bool hasDroppedOut() const;
    void say(const std::string& sentence) const;

    const Say m_say;
    const Address m_headset;

    std::mutex m_plugMutex;     ///< held while the connection changes; taken before `m_mutex`
    mutable std::mutex m_mutex; ///< guards what follows, up to the device
    std::condition_variable m_changed;
    WqStorage m_storage;
    std::vector<std::string> m_steps;
    size_t m_dropOutAt = 0;
    bool m_isLastObeyed = false;
    size_t m_actionAt = 0;
    std::function<void()> m_action;
    Absence m_absence = Absence::None; ///< Plugging and unplugging end it.
    bool m_isEnding = false;

    SecondGenerationDevice m_device;
    std::thread m_restarter;
};

} // namespace VirtualWq
