// What the users of the real host feel: from the talk button to a client of the web service, answers per
// second against a bare server that sends the same bytes, how soon headsets that come together take calls,
// and what the host costs while nothing happens.
#include "Platform/ChildProcess.h"
#include "bench/Latency.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/VirtualDevice.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
using Tcp = asio::ip::tcp;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

const Tcp::endpoint kRest(asio::ip::make_address("127.0.0.1"), 32017);

/// The whole answer; empty when nobody listens.
std::string get(const Tcp::endpoint& server, const std::string& target) {
    asio::io_context context;
    Tcp::socket socket(context);
    boost::system::error_code error;
    socket.connect(server, error);
    if (error) return {};
    asio::write(socket, asio::buffer("GET " + target + " HTTP/1.1\r\nHost: localhost\r\n\r\n"), error);
    std::string answer;
    asio::read(socket, asio::dynamic_buffer(answer), error);
    return answer;
}

std::string ask(const std::string& command) {
    return get(kRest, "/Tessel/" + command);
}

/// The program that people start, with a headset.
class Host {
public:
    Host() {
        const std::filesystem::path program = HEADLESS_HOST;
        const std::string certificate =
            program.parent_path().parent_path() / "Frameworks/Tesselkit.framework/Resources/cvxlocalcert.pem";
        if (std::system((MAKE_CERTIFICATE " '" + certificate + "'").c_str()) == 0)
            m_process = Platform::ChildProcess::start(program, {});
        headset.plug();
        if (!m_process || !eventually([&] { return headset.has(CallHeadset::SignedOn) && !ask("").empty(); }))
            throw std::runtime_error("the host does not serve");
    }
    ~Host() {
        kill(pid(), SIGTERM);
        m_process->wait();
    }
    pid_t pid() const { return m_process->pid(); }

private:
    const TemporaryHome m_home;
    const VirtualBus m_bus;
    std::unique_ptr<Platform::ChildProcess> m_process;

public:
    CallHeadset headset{0x0C10};
};

/// The poll of a new session for the headset's buttons.
std::string makePoll() {
    const std::string answer = ask("DeviceServices/Attach?uid=any");
    const std::string before = "\"Result\":\"";
    return "/Tessel/DeviceServices/Events?queue=4&sess=" +
           answer.substr(answer.find(before) + before.size(), 32);
}

/// The client polls without pause until it hears of the press.
void talkToClient(benchmark::State& state) {
    Host host;
    const std::string poll = makePoll();
    Finish finish;
    measureLatency(
        state, finish, [&] { get(kRest, poll); },
        [&] {
            host.headset.send({1, 0x01});
            const auto limit = Clock::now() + 5s;
            while (get(kRest, poll).find("\"Talk\"") == std::string::npos) {
                if (Clock::now() < limit) continue;
                state.SkipWithError("no event");
                break;
            }
            finish.reach();
        },
        [&] {
            host.headset.send({1, 0x00});
        });
}

void emptyPoll(benchmark::State& state) {
    const Host host;
    const std::string poll = makePoll();
    Finish finish;
    measureLatency(
        state, finish, [] {},
        [&] {
            get(kRest, poll);
            finish.reach();
        },
        [] {});
}

/// Answers every request with the same bytes.
class BareServer {
public:
    explicit BareServer(std::string answer) : m_answer(std::move(answer)) {
        accept();
        for (int i = 0; i < 16; ++i)
            m_threads.emplace_back([this] { m_context.run(); });
    }
    ~BareServer() {
        m_context.stop();
        for (std::thread& thread : m_threads)
            thread.join();
    }
    Tcp::endpoint endpoint() const { return m_acceptor.local_endpoint(); }

private:
    struct Exchange {
        explicit Exchange(Tcp::socket accepted) : socket(std::move(accepted)) {}
        Tcp::socket socket;
        beast::flat_buffer buffer;
        beast::http::request<beast::http::string_body> request;
    };

    void accept() {
        m_acceptor.async_accept([this](beast::error_code error, Tcp::socket socket) {
            if (error) return;
            accept();
            const auto exchange = std::make_shared<Exchange>(std::move(socket));
            beast::http::async_read(exchange->socket, exchange->buffer, exchange->request,
                                    [this, exchange](beast::error_code, size_t) {
                                        asio::async_write(exchange->socket, asio::buffer(m_answer),
                                                          [exchange](beast::error_code, size_t) {});
                                    });
        });
    }

    const std::string m_answer;
    asio::io_context m_context;
    Tcp::acceptor m_acceptor{m_context, {asio::ip::make_address("127.0.0.1"), 0}};
    std::vector<std::thread> m_threads;
};

/// Clients that ask without pause; their number is the argument.
void askAtOnce(benchmark::State& state, const Tcp::endpoint& server, const std::string& target) {
    std::atomic<int64_t> answers = 0;
    std::atomic<bool> ending = false;
    std::vector<std::thread> clients;
    for (int64_t i = 0; i < state.range(0); ++i)
        clients.emplace_back([&] {
            while (!ending)
                answers += !get(server, target).empty();
        });
    for (auto _ : state)
        std::this_thread::sleep_for(3s);
    ending = true;
    for (std::thread& client : clients)
        client.join();
    state.counters["answers_per_s"] = benchmark::Counter(answers, benchmark::Counter::kIsRate);
}

void manyClients(benchmark::State& state) {
    const Host host;
    askAtOnce(state, kRest, makePoll());
}

void manyClientsOfABareServer(benchmark::State& state) {
    std::string answer;
    {
        const Host host;
        answer = get(kRest, makePoll());
    }
    const BareServer server(answer);
    askAtOnce(state, server.endpoint(), "/Tessel/DeviceServices/Events?queue=4");
}

/// Ten headsets are plugged in at once, beside the first one, while a call comes in. Each rings as soon as it
/// takes calls. A client asks for the calls meanwhile.
void tenHeadsets(benchmark::State& state) {
    const Host host;
    std::this_thread::sleep_for(3s); // what belongs to the start has ended
    ask("SessionManager/Register?name=bench");
    ask("CallServices/IncomingCall?name=bench&route=ToHeadset&tones=Unknown&contact=%7B%7D"
        "&callID=%7B%22Id%22%3A%221%22%7D");
    for (auto _ : state) {
        std::deque<CallHeadset> headsets;
        for (uint32_t number = 1; number <= 10; ++number) {
            VirtualDevice::Description unit = CallHeadset::describe(0x0C10);
            unit.locationId = number << 20;
            unit.serialNumber = "ten " + std::to_string(number);
            headsets.emplace_back(unit);
        }
        const auto begin = Clock::now();
        for (CallHeadset& headset : headsets)
            headset.plug();
        std::atomic<bool> ending = false;
        std::chrono::duration<double, std::milli> longest{};
        std::thread client([&] {
            while (!ending) {
                const auto asked = Clock::now();
                ask("CallServices/CallManagerState");
                longest = std::max<decltype(longest)>(longest, Clock::now() - asked);
            }
        });
        const bool areReady = eventually([&] {
            return std::ranges::all_of(
                headsets, [](const CallHeadset& headset) { return headset.has(CallHeadset::Ring); });
        });
        const std::chrono::duration<double> time = Clock::now() - begin;
        ending = true;
        client.join();
        if (!areReady) return state.SkipWithError("not all take calls");
        state.SetIterationTime(time.count());
        state.counters["longest_answer_ms"] = longest.count();
    }
}

/// In seconds, all threads together.
double processorTime(pid_t process) {
    std::ifstream file("/proc/" + std::to_string(process) + "/stat");
    std::string field;
    for (int i = 0; i < 13; ++i)
        file >> field; // the program's name has no blank
    double user = 0, system = 0;
    file >> user >> system;
    return (user + system) / sysconf(_SC_CLK_TCK);
}

double megabytes(pid_t process, const std::string& what) {
    std::ifstream file("/proc/" + std::to_string(process) + "/smaps_rollup");
    for (std::string word; file >> word;) {
        double kilobytes = 0;
        if (word == what && file >> kilobytes) return kilobytes / 1024;
    }
    return 0;
}

void idleMinute(benchmark::State& state) {
    const Host host;
    std::this_thread::sleep_for(10s); // what follows the start has ended
    const double before = processorTime(host.pid());
    for (auto _ : state)
        std::this_thread::sleep_for(60s);
    state.counters["percent_of_a_core"] = (processorTime(host.pid()) - before) / 60 * 100;
    state.counters["resident_MB"] = megabytes(host.pid(), "Rss:");
    state.counters["own_MB"] = megabytes(host.pid(), "Pss:");
}

BENCHMARK(talkToClient)->UseManualTime()->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(emptyPoll)->UseManualTime()->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(manyClients)->Arg(8)->Arg(100)->UseRealTime()->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(manyClientsOfABareServer)->Arg(8)->Arg(100)->UseRealTime()->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(tenHeadsets)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(idleMinute)->UseRealTime()->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
