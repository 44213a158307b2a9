#include "Platform/HidBus.h"

#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "Platform/HidBackEnd.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>

namespace Platform {

int HidDevice::requestDescriptor(std::vector<uint8_t>&) {
    return ENODEV;
}
int HidDevice::reset() {
    return ENOTSUP;
}

void HidDevice::Input::set(InputCallback callback) {
    auto next = callback ? std::make_shared<const InputCallback>(std::move(callback)) : nullptr;
    const std::lock_guard lock(m_mutex);
    m_callback.swap(next);
}

void HidDevice::Input::deliver(const std::vector<uint8_t>& report) const {
    std::shared_ptr<const InputCallback> callback;
    {
        const std::lock_guard lock(m_mutex);
        callback = m_callback;
    }
    if (callback) guarded("an input report was not taken: ", [&] { (*callback)(report); });
}

class HidBus::Core : public HidBackEndHost {
public:
    Core(const std::string& threadName, std::vector<HidMatch> matches, EventCallback callback)
        : m_matches(std::move(matches)), m_callback(std::move(callback)), m_callbacks(threadName),
          m_loop("HID_Bus_Thread") {}

    void stop() {
        m_stopped = true;
        m_loop.stop();
        m_callbacks.stop();
        const std::lock_guard lock(m_mutex);
        m_nodes.clear();
    }

    std::vector<HidDeviceInfo> devices() const {
        std::vector<HidDeviceInfo> devices;
        const std::lock_guard lock(m_mutex);
        for (const auto& node : m_nodes)
            devices.push_back(node->info);
        return devices;
    }

    std::shared_ptr<HidDevice> open(uint64_t number) const {
        std::shared_ptr<HidNode> node;
        {
            const std::lock_guard lock(m_mutex);
            const auto found = std::ranges::find(m_nodes, number,
                                                 [](const auto& attached) { return attached->info.number; });
            if (found == m_nodes.end()) return nullptr;
            node = *found;
        }
        return node->open();
    }

    PollLoop& loop() override { return m_loop; }

    bool serves(uint16_t vendorId, uint16_t productId) const override {
        return std::ranges::any_of(m_matches, [&](const HidMatch& match) {
            return match.vendorId == vendorId && (match.productId == 0 || match.productId == productId);
        });
    }

    void add(const std::shared_ptr<HidNode>& node, bool isNew) override {
        {
            const std::lock_guard lock(m_mutex);
            node->info.number = ++m_lastNumber;
            node->info.since = now();
            m_nodes.push_back(node);
        }
        if (isNew) post(Event::Arrived, node->info);
    }

    void remove(const std::shared_ptr<HidNode>& node) override {
        {
            const std::lock_guard lock(m_mutex);
            std::erase(m_nodes, node);
        }
        post(Event::Removed, node->info);
    }

    void power(Event event) override { post(event, {}); }

private:
    void post(Event event, const HidDeviceInfo& device) {
        m_callbacks.post([this, event, device] {
            if (!m_stopped) m_callback(event, device);
        });
    }

    const std::vector<HidMatch> m_matches;
    const EventCallback m_callback;
    std::atomic<bool> m_stopped{false};
    mutable std::mutex m_mutex;
    std::vector<std::shared_ptr<HidNode>> m_nodes;
    uint64_t m_lastNumber = 0;
    SerialQueue m_callbacks;
    PollLoop m_loop;
};

HidBus::HidBus(const std::string& threadName, std::vector<HidMatch> matches, EventCallback callback)
    : m_core(std::make_shared<Core>(threadName, std::move(matches), std::move(callback))) {
    const auto start = [this](const char* name, auto make) {
        try {
            m_backEnds.push_back(make());
        } catch (const std::exception& error) {
            LOG_WARN("no %s HID devices: %s", name, error.what());
        }
    };
    start("hidraw", [&] { return makeHidRawBackEnd(m_core); });
    if (const char* const path = std::getenv("TESSEL_HID_SOCKET"))
        start("virtual", [&] { return makeVirtualHidBackEnd(m_core, path); });
}

HidBus::~HidBus() {
    stop();
}

void HidBus::stop() {
    m_core->stop();
    m_backEnds.clear();
}

std::vector<HidDeviceInfo> HidBus::devices() const {
    return m_core->devices();
}

std::shared_ptr<HidDevice> HidBus::open(const HidDeviceInfo& device) const {
    return m_core->open(device.number);
}

} // namespace Platform
