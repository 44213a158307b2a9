#pragma once

#include "tools/virtual-headset/PlayedDevice.h"

#include <functional>
#include <vector>

/// A device whose firmware update can be cut at a chosen point. Each kind says what it counts as a report.
class InterruptibleDevice : public PlayedDevice {
public:
    using Bytes = std::vector<uint8_t>;

    /// The last image that has arrived whole. Empty before the first, and from the start of another transfer.
    virtual Bytes image() const = 0;
    /// The device goes away at the `number`-th report, counted from 1 over all connections. It loses that
    /// report or, with `isObeyed`, still acts on it; in both cases the product gets no answer.
    virtual void dropOutAt(size_t number, bool isObeyed = false) = 0;
    /// Runs `action` on the device's thread when that report has come, before the device acts on it.
    virtual void atReport(size_t number, std::function<void()> action) = 0;
};
