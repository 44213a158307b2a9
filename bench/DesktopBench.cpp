// What the desktop program costs: its start, beside that of a bare browser window, and a minute in the tray.
#include "tests/Support/CallHeadset.h"
#include "tests/Support/DesktopProgram.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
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

double secondsToStart(DesktopProgram& program, const DesktopProgram::Arguments& command,
                      const std::function<bool()>& hasStarted) {
    const auto begin = Clock::now();
    const auto process = program.startBeside(command);
    waitUntil(hasStarted);
    const Seconds time = Clock::now() - begin;
    kill(process->pid(), SIGTERM);
    process->wait();
    return time.count();
}

double median(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

void Start(benchmark::State& state) {
    DesktopProgram program(TESSEL_CLIENT_HOST);
    program.startTray();
    const fs::path shown = program.home() / "shown";
    std::vector<double> ours, bare;
    for (auto _ : state) {
        fs::remove(shown);
        fs::remove_all(program.logsFolder());
        bare.push_back(secondsToStart(program, {BARE_WINDOW, shown}, [&] { return fs::exists(shown); }));
        ours.push_back(secondsToStart(program, {program.file()}, [&] { return isReady(program); }));
        state.SetIterationTime(ours.back());
    }
    state.counters["median_ms"] = median(ours) * 1000;
    state.counters["bare_ms"] = median(bare) * 1000;
    state.counters["ratio"] = median(ours) / median(bare);
}
BENCHMARK(Start)->UseManualTime()->Iterations(9)->Unit(benchmark::kMillisecond);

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
