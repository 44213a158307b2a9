// What the desktop program costs: its start, beside that of a bare browser window, and a minute in the tray.
#include "tests/Support/CallHeadset.h"
#include "tests/Support/DesktopProgram.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

void waitUntil(const std::function<bool()>& condition) {
    for (const auto deadline = Clock::now() + 30s; !condition(); std::this_thread::sleep_for(2ms)) {
        if (Clock::now() > deadline) throw std::runtime_error("the program does not get ready");
    }
}

bool isReady(const DesktopProgram& program) {
    return program.log().find("The page is ready") != std::string::npos;
}

/// What a program takes until it has started, and from SIGTERM to its end right afterwards.
struct Times {
    std::vector<double> start, quit;
};

void measure(Times& times, DesktopProgram& program, const DesktopProgram::Arguments& command,
             const std::function<bool()>& hasStarted) {
    const auto begin = Clock::now();
    const auto process = program.startBeside(command);
    waitUntil(hasStarted);
    const auto started = Clock::now();
    kill(process->pid(), SIGTERM);
    process->wait();
    times.start.push_back(Seconds(started - begin).count());
    times.quit.push_back(Seconds(Clock::now() - started).count());
}

double median(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

/// Headsets that are plugged in already when the program starts: each connects as soon as the bus listens.
class WaitingHeadsets {
public:
    explicit WaitingHeadsets(int count) {
        for (int i = 0; i < count; ++i) {
            VirtualDevice::Description description = CallHeadset::describe(0x0C10);
            description.locationId += i;
            description.serialNumber = "D000" + std::to_string(i);
            m_headsets.push_back(std::make_unique<VirtualDevice>(description));
            m_arrivals.emplace_back([headset = m_headsets.back().get()] { headset->plug(); });
        }
    }

private:
    std::vector<std::unique_ptr<VirtualDevice>> m_headsets;
    std::vector<std::jthread> m_arrivals;
};

/// Each round starts a bare browser window and the program, and also the program of another build if
/// OTHER_PROGRAM names its file. On a busy machine only medians of such rounds can be compared.
void Start(benchmark::State& state) {
    DesktopProgram program(TESSEL_CLIENT_HOST);
    program.startTray();
    const fs::path shown = program.home() / "shown";
    const char* const other = std::getenv("OTHER_PROGRAM");
    const auto measureWithHeadsets = [&](Times& times, const fs::path& file) {
        fs::remove_all(program.logsFolder());
        const WaitingHeadsets headsets(static_cast<int>(state.range()));
        measure(times, program, {file}, [&] { return isReady(program); });
    };
    Times ours, bare, others;
    for (auto _ : state) {
        fs::remove(shown);
        measure(bare, program, {BARE_WINDOW, shown}, [&] { return fs::exists(shown); });
        measureWithHeadsets(ours, program.file());
        if (other) measureWithHeadsets(others, other);
        state.SetIterationTime(ours.start.back());
    }
    state.counters["median_ms"] = median(ours.start) * 1000;
    state.counters["bare_ms"] = median(bare.start) * 1000;
    state.counters["ratio"] = median(ours.start) / median(bare.start);
    state.counters["quit_ms"] = median(ours.quit) * 1000;
    if (!other) return;
    state.counters["other_ms"] = median(others.start) * 1000;
    state.counters["other_quit_ms"] = median(others.quit) * 1000;
}
BENCHMARK(Start)
    ->ArgName("headsets")
    ->Arg(0)
    ->Arg(3)
    ->UseManualTime()
    ->Iterations(9)
    ->Unit(benchmark::kMillisecond);

/// The processor time of a process and of all below it.
double processorSeconds(pid_t pid) {
    clockid_t clock = 0;
    timespec time{};
    if (clock_getcpuclockid(pid, &clock) != 0 || clock_gettime(clock, &time) != 0) return 0;
    double seconds = time.tv_sec + time.tv_nsec / 1e9;
    for (const fs::path& thread : fs::directory_iterator("/proc/" + std::to_string(pid) + "/task")) {
        std::ifstream children(thread / "children");
        for (pid_t child = 0; children >> child;)
            seconds += processorSeconds(child);
    }
    return seconds;
}

void Idle(benchmark::State& state) {
    DesktopProgram program(TESSEL_CLIENT_HOST);
    program.startTray();
    const auto process = program.startBeside({program.file(), "-min"});
    CallHeadset headset(0x0C10);
    headset.plug();
    waitUntil([&] { return isReady(program) && headset.has(CallHeadset::SignedOn); });
    std::this_thread::sleep_for(10s);
    constexpr Seconds kTime = 1min;
    for (auto _ : state) {
        const double before = processorSeconds(process->pid());
        std::this_thread::sleep_for(kTime);
        state.counters["percent_of_a_core"] =
            (processorSeconds(process->pid()) - before) / kTime.count() * 100;
    }
    kill(process->pid(), SIGTERM);
    process->wait();
}
BENCHMARK(Idle)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
