#pragma once

#include "Platform/HidBus.h"
#include "Platform/PollLoop.h"

#include <memory>
#include <string>

/// The interfaces between the HID bus and its back ends.
namespace Platform {

/// One attached device of a back end.
class HidNode {
public:
    virtual ~HidNode() = default;
    HidDeviceInfo info; ///< set before the bus is told
    /// Logs the reason and returns null when it fails.
    virtual std::shared_ptr<HidDevice> open() = 0;
};

/// The bus as a back end sees it. It outlives the back end.
class HidBackEndHost {
public:
    virtual ~HidBackEndHost() = default;
    virtual PollLoop& loop() = 0;
    virtual bool serves(uint16_t vendorId, uint16_t productId) const = 0;
    /// `isNew` is false for what was attached before the bus started.
    virtual void add(const std::shared_ptr<HidNode>& node, bool isNew) = 0;
    virtual void remove(const std::shared_ptr<HidNode>& node) = 0;
    virtual void power(HidBus::Event event) = 0;
};

/// Works from its construction until the loop of its host has stopped.
class HidBackEnd {
public:
    virtual ~HidBackEnd() = default;
};

/// The devices that the kernel shows as /dev/hidraw*.
std::unique_ptr<HidBackEnd> makeHidRawBackEnd(const std::shared_ptr<HidBackEndHost>& host);
/// The devices that connect to a socket at `path`.
std::unique_ptr<HidBackEnd> makeVirtualHidBackEnd(const std::shared_ptr<HidBackEndHost>& host,
                                                  const std::string& path);

} // namespace Platform
