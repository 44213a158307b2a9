// What a press of the talk button costs: from the input report of a virtual headset to the listener of the
// device, and to the request that the softphone answer the ringing call. Beside them, the bare way of the
// same bytes over such a socket and back. The product's deliberate waits are left out.
//
// Each is measured twice: on a computer at rest, whose processors sleep and take their time to wake for every
// thread on the way, and with processors that are awake, which leaves what the product itself takes.
#include "Api/Calls/CallID.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Sessions/ICallEvents.h"
#include "CallManager/CallManager.h"
#include "CallManager/Sessions/Session.h"
#include "Utility/Log/Logger.h"
#include "bench/Latency.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tools/virtual-headset/SecondGenerationUsages.h"

#include <pthread.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <thread>
#include <vector>

namespace {

constexpr int kPresses = 1000;

/// Keeps the processors awake with threads that run only while nothing else does.
class AwakeProcessors {
public:
    explicit AwakeProcessors(const benchmark::State& state) {
        if (state.range(0) == 0) return;
        for (unsigned i = 0; i < std::thread::hardware_concurrency(); ++i)
            m_threads.emplace_back([](const std::stop_token& stop) {
                const sched_param parameters{};
                ::pthread_setschedparam(::pthread_self(), SCHED_IDLE, &parameters);
                while (!stop.stop_requested()) {
                }
            });
    }

private:
    std::vector<std::jthread> m_threads;
};

/// The device manager with the product's log, which every report passes.
struct Product : ManagedDevices {
    explicit Product(int clockFactor) : ManagedDevices(clockFactor) {
        InitLogger(nullptr, nullptr, nullptr, nullptr, true);
    }
    ~Product() { StopLogger(); }
};

void socketRoundTrip(benchmark::State& state) {
    const AwakeProcessors awake(state);
    int sockets[2];
    if (::socketpair(AF_UNIX, SOCK_SEQPACKET, 0, sockets) != 0) return state.SkipWithError("no socket");
    std::thread echo([socket = sockets[1]] {
        char message[64];
        for (ssize_t length = 0; (length = ::recv(socket, message, sizeof(message), 0)) > 0;)
            (void)!::send(socket, message, static_cast<size_t>(length), MSG_NOSIGNAL);
    });
    Finish finish;
    const auto sendAndReceive = [&] {
        char talk[] = {'I', 1, 1};
        (void)!::send(sockets[0], talk, sizeof(talk), MSG_NOSIGNAL);
        (void)!::recv(sockets[0], talk, sizeof(talk), 0);
        finish.reach();
    };
    measureLatency(
        state, finish, [] {}, sendAndReceive, [] {});
    ::close(sockets[0]);
    echo.join();
    ::close(sockets[1]);
}

struct ButtonListener : IDeviceListenerCallback {
    void onHeadsetButtonPressed(const DeviceListenerEventArgs&) override { finish.reach(); }
    void onHeadsetStateChanged(const DeviceListenerEventArgs&) override {}
    void onBaseButtonPressed(const DeviceListenerEventArgs&) override {}
    void onBaseStateChanged(const DeviceListenerEventArgs&) override {}
    void onATDStateChanged(const DeviceListenerEventArgs&) override {}

    Finish finish;
};

struct FirstGeneration {
    explicit FirstGeneration(const VirtualDevice::Description& description = VirtualDevice::standard())
        : device(description) {}
    void plug() { device.plug(); }
    void talk(bool isDown) { device.send({1, isDown}); }

    VirtualDevice device;
};

/// It has what the call manager needs.
struct FirstGenerationForCalls : FirstGeneration {
    FirstGenerationForCalls() : FirstGeneration(describe()) { device.setFeature({3, 0x00}); }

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
};

struct SecondGeneration {
    void plug() { device.plug(); }
    void talk(bool isDown) { device.hid().setInput(VirtualWq::Usage::kTalk, isDown); }

    VirtualWqDevice device{VirtualWq::Model::corded()};
};

template <typename Headset>
void talkToHeadsetButton(benchmark::State& state) {
    const AwakeProcessors awake(state);
    Product devices(20);
    ArrivalRecorder arrivals;
    devices.manager->registerCallback(&arrivals);
    Headset headset;
    headset.plug();
    const auto arrived = arrivals.arrivals(1);
    devices.manager->unregisterCallback(&arrivals);
    if (arrived.empty()) return state.SkipWithError("the headset did not arrive");

    IDeviceListener* listener = nullptr;
    arrived[0].device->getDeviceListener(&listener);
    ButtonListener button;
    listener->registerCallback(&button);
    arrived[0].device->attach();
    measureLatency(
        state, button.finish, [] {}, [&] { headset.talk(true); }, [&] { headset.talk(false); });
    arrived[0].device->detach();
    listener->unregisterCallback(&button);
}

struct Softphone : ICallEvents {
    bool OnCallStateChanged(const CallStateEventArgs& args) override {
        if (args.callState == ACCEPT_CALL) finish.reach();
        return true;
    }
    bool OnCallRequest(const CallRequestEventArgs&) override { return true; }

    Finish finish;
};

/// A headset in the hands of the call manager.
template <typename Headset>
struct Desk {
    Desk() {
        manager->Init(nullptr);
        headset.plug();
        while (!manager->shareDevice({}))
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    ~Desk() { manager->Exit(); }

    Product devices{100000};
    Headset headset;
    Corvex::CallManager* manager = new Corvex::CallManager(devices.manager, nullptr, nullptr);
};

template <typename Headset>
void talkToAcceptCall(benchmark::State& state) {
    const AwakeProcessors awake(state);
    Desk<Headset> desk;
    Softphone softphone;
    Session session(L"Softphone", 9300, desk.manager);
    session.registerCallback(&softphone);
    Corvex::CallID call(1);
    const auto ring = [&] {
        desk.headset.talk(false);
        desk.manager->incomingCall(&session, &call, nullptr, RING_TONE_UNKNOWN, ToHeadset);
        while (!desk.manager->incomingCall())
            std::this_thread::yield();
    };
    measureLatency(
        state, softphone.finish, ring, [&] { desk.headset.talk(true); },
        [&] { desk.manager->terminateCall(&session, &call); });
    session.unregisterCallback(&softphone);
}

void twice(benchmark::internal::Benchmark* bench) {
    bench->ArgName("awake")->Arg(0)->Arg(1);
    bench->UseManualTime()->Iterations(kPresses)->Unit(benchmark::kMicrosecond);
}

BENCHMARK(socketRoundTrip)->Apply(twice);
BENCHMARK(talkToHeadsetButton<FirstGeneration>)->Apply(twice);
BENCHMARK(talkToHeadsetButton<SecondGeneration>)->Apply(twice);
BENCHMARK(talkToAcceptCall<FirstGenerationForCalls>)->Apply(twice);
BENCHMARK(talkToAcceptCall<SecondGeneration>)->Apply(twice);

} // namespace
