// From the press of the talk button to the request that the softphone answer, on a virtual headset, against
// the way of the same input report to a listener of the raw device. The prescribed waits are left out.
#include "CallManager/CallID.h"
#include "CallManager/CallManager.h"
#include "CallManager/Sessions/ICallEvents.h"
#include "CallManager/Sessions/Session.h"
#include "DeviceManager/Interfaces/IDeviceCallback.h"
#include "tests/DeviceManager/Manager/ManagedDevices.h"

#include <benchmark/benchmark.h>

#include <future>

namespace {

using Clock = std::chrono::steady_clock;

/// Tells when it was reached.
class Finish : public ICallEvents, public IDeviceCallback {
public:
    Clock::time_point wait() {
        const Clock::time_point time = m_reached.get_future().get();
        m_reached = {};
        return time;
    }
    bool OnCallStateChanged(const CallStateEventArgs& args) override {
        if (args.callState == ACCEPT_CALL) m_reached.set_value(Clock::now());
        return true;
    }
    bool OnCallRequest(const CallRequestEventArgs&) override { return true; }
    void onDataReceived(const ReportDataEventArgs&) override { m_reached.set_value(Clock::now()); }

private:
    std::promise<Clock::time_point> m_reached;
};

/// A headset in the hands of the call manager.
struct Desk {
    Desk() {
        manager->Init(nullptr);
        headset.setFeature({3, 0x00});
        headset.plug();
        while (!manager->shareDevice({}))
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    ~Desk() { manager->Exit(); }

    static VirtualDevice::Description describe() {
        VirtualDevice::Description device;
        device.productId = 0x0C10;
        device.descriptor = DescriptorBuilder(0xFFA0, 3)
                                .buttons(DescriptorBuilder::Input, 1, {0xB7})
                                .buttons(DescriptorBuilder::Output, 2, {0x8D, 0x8F, 0x9E, 0xDC})
                                .buttons(DescriptorBuilder::Feature, 3, {0xA1})
                                .build();
        return device;
    }

    ManagedDevices devices{100000};
    VirtualDevice headset{describe()};
    Corvex::CallManager* manager = new Corvex::CallManager(devices.manager, nullptr, nullptr);
};

/// `prepare` runs before each press, `end` after it.
void measure(benchmark::State& state, Desk& desk, Finish& finish, const std::function<void()>& prepare,
             const std::function<void()>& end) {
    std::vector<double> times;
    for (auto _ : state) {
        prepare();
        const Clock::time_point pressed = Clock::now();
        desk.headset.send({1, 0x01});
        const std::chrono::duration<double> time = finish.wait() - pressed;
        state.SetIterationTime(time.count());
        times.push_back(time.count() * 1e6);
        end();
    }
    std::ranges::nth_element(times, times.begin() + times.size() / 2);
    state.counters["median_us"] = times[times.size() / 2];
}

void reportToRawListener(benchmark::State& state) {
    Desk desk;
    Finish finish;
    const std::shared_ptr<IDevice> device = desk.manager->shareDevice({});
    measure(
        state, desk, finish, [&] { device->registerCallback(&finish); },
        [&] { device->unregisterCallback(&finish); });
}

void talkToAcceptCall(benchmark::State& state) {
    Desk desk;
    Finish finish;
    Session session(L"Softphone", 9300, desk.manager);
    session.registerCallback(&finish);
    Corvex::CallID call(1);
    measure(
        state, desk, finish,
        [&] {
            desk.headset.send({1, 0x00});
            desk.manager->incomingCall(&session, &call, nullptr, RING_TONE_UNKNOWN, ToHeadset);
            while (!desk.manager->incomingCall())
                std::this_thread::yield();
            std::this_thread::sleep_for(std::chrono::milliseconds(2)); // everything rests, as on a real desk
        },
        [&] { desk.manager->terminateCall(&session, &call); });
    session.unregisterCallback(&finish);
}

BENCHMARK(reportToRawListener)->UseManualTime()->Iterations(500)->Unit(benchmark::kMicrosecond);
BENCHMARK(talkToAcceptCall)->UseManualTime()->Iterations(500)->Unit(benchmark::kMicrosecond);

} // namespace
