#pragma once

#include "Api/Devices/IDeviceUsage.h"
#include "Portico/Clock.h"
#include "Protocols/WQEncoder/WQPacket.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

class IDevice;

/// Carries the packets of one `WQSession`: it writes them as output reports, and keeps received ones for the
/// exchange that waits. All operations may be called from any thread.
class WQChannel {
public:
    /// While it lives, the channel keeps what one address sends; it starts empty. It holds `responseMutex`
    /// except while it waits, so no packet is stored between a send and the wait. A channel has at most one
    /// at a time.
    class Inbox {
    public:
        using Matcher = std::function<bool(const WQPacket&)>;

        Inbox(WQChannel& channel, const std::shared_ptr<WQAddress>& sender);
        ~Inbox();

        /// Takes out the oldest packet that matches, waiting for one for `time` at most.
        std::optional<WQPacket> take(Platform::Duration time, const Matcher& matches);
        bool isEmpty() const { return m_channel.m_received.empty(); }

    private:
        WQChannel& m_channel;
        std::unique_lock<std::mutex> m_lock;
    };

    /// The device is borrowed.
    explicit WQChannel(IDevice* device);

    /// Writes all fragments of a packet, with no fragment of another packet to this device between them, and
    /// stops at the first failure. Returns DM_RESULT_FAIL, with nothing sent, when the device has no WQ
    /// output report or the packet cannot be framed.
    DMResult writeToHIDInternal(std::span<const uint8_t> packet);

    /// Keeps the packet if an `Inbox` waits for its sender, and says whether it did.
    bool store(const WQPacket& packet);
    /// Whether an `Inbox` lives. It does not wait for a packet that is being written.
    bool isWaiting() const { return m_isWaiting; }
    void wake() { responseReceived.notify_all(); }

private:
    struct SendOrder {
        std::mutex mutex; ///< no other WQ lock is taken under it
    };

    const std::shared_ptr<SendOrder> m_sendOrder;
    std::unique_ptr<IDeviceUsage, IDisposableDeleter> m_outputUsage;
    uint8_t m_wqReportId = 0;
    bool m_hasWQReport = false;
    size_t m_reportLength = 0;

    std::atomic<bool> m_isWaiting = false;
    std::mutex responseMutex;
    std::condition_variable responseReceived;
    std::shared_ptr<WQAddress> m_awaited; ///< null while no exchange waits
    std::vector<WQPacket> m_received;
};
