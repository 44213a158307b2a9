#pragma once

#include "Base/SerialQueue.h"
#include "Platform/Usb.h"

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

/// A USB device on the kernel's dummy host controller, made with FunctionFS. It is plugged in while this
/// object lives. There is one port, so there is one at a time. What cannot be set up throws.
class UsbGadget {
public:
    using Bytes = std::vector<uint8_t>;

    struct Description {
        uint16_t vendorId = 0;
        uint16_t productId = 0;
        uint16_t release = 0;
        std::string product;
        std::string serialNumber;
        Bytes interfaces; ///< all that follows the configuration descriptor; it may name no strings
    };

    /// The handlers run on the gadget's thread.
    struct Handlers {
        /// Takes the host's data, or replaces `data` by the answer. False stalls a request for data.
        std::function<bool(const Platform::UsbSetup&, Bytes& data)> control;
        /// A gadget sees a reset of its port only as being configured once more.
        std::function<void()> reset = [] {};
    };

    UsbGadget(const Description& description, Handlers handlers);
    ~UsbGadget();

    /// Queues one transfer on the first endpoint, which leads to the host.
    void sendInterrupt(const Bytes& data);

private:
    void serve();
    void answer(const struct usb_ctrlrequest& request);

    const Handlers m_handlers;
    int m_control = -1;
    int m_interrupt = -1;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
    Platform::SerialQueue m_transfers{"GadgetInput"}; ///< a transfer waits until the host takes it
};
