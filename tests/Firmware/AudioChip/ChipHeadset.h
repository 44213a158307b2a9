#pragma once

#include "tests/Support/Usb/SimulatedChip.h"
#include "tools/virtual-headset/InterruptibleDevice.h"

#include <functional>
#include <memory>
#include <utility>
#include <vector>

/// A simulated chip as a headset, on a USB bus of its own and on the virtual HID bus.
class ChipHeadset final : public InterruptibleDevice {
public:
    /// `image` reads what an update has to put into the chip.
    ChipHeadset(const PlayOptions& options, std::shared_ptr<SimulatedChip> chip, std::function<Bytes()> image)
        : m_chip(std::move(chip)), m_image(std::move(image)) {
        m_chip->productId = options.productId;
        m_chip->hidSocket = options.socketPath;
        m_chip->onReport = [this](size_t number, bool) {
            if (number == m_actionAt) m_action();
            if (number != m_dropOutAt || m_isObeyed) return SimulatedChip::Reply::Done;
            m_chip->unplug();
            return SimulatedChip::Reply::Stall;
        };
        m_chip->afterReport = [this](size_t number) {
            if (number == m_dropOutAt) m_chip->unplug();
        };
    }

    void plug() override {
        ::close(HidSocketDevice::connectTo(m_chip->hidSocket));
        if (std::exchange(m_isOnTheBus, true))
            m_chip->replug();
        else
            m_bus.plug(m_chip);
    }
    void unplug() override { m_chip->unplug(); }
    std::vector<Command> commands() override { return {}; }

    Bytes image() const override {
        const auto guard = m_chip->lock();
        return m_chip->isBootable() ? m_image() : Bytes{};
    }
    void dropOutAt(size_t number, bool isObeyed) override {
        const auto guard = m_chip->lock();
        m_dropOutAt = number;
        m_isObeyed = isObeyed;
    }
    void atReport(size_t number, std::function<void()> action) override {
        const auto guard = m_chip->lock();
        m_actionAt = number;
        m_action = std::move(action);
    }

private:
    const std::shared_ptr<SimulatedChip> m_chip;
    const std::function<Bytes()> m_image;
    bool m_isOnTheBus = false;
    size_t m_dropOutAt = 0;
    bool m_isObeyed = false;
    size_t m_actionAt = 0;
    std::function<void()> m_action;
    SimulatedUsbBus m_bus; ///< ends first, and with it the calls of the hooks
};
