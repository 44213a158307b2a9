#include "tools/virtual-headset/UpdatableDevice.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

UpdatableDevice::UpdatableDevice(PlayOptions options)
    : m_options(std::move(options)), m_restarter([this] { runRestarts(); }),
      m_worker([this] { runSteps(); }) {}

UpdatableDevice::~UpdatableDevice() {
    powerOff();
}

void UpdatableDevice::powerOff() {
    {
        const std::lock_guard lock(m_mutex);
        m_isOff = true;
    }
    m_changed.notify_all();
    if (m_restarter.joinable()) m_restarter.join();
    if (m_worker.joinable()) m_worker.join();
    UpdatableDevice::unplug();
}

std::vector<PlayedDevice::Command> UpdatableDevice::commands() {
    return {plain("state", "say which firmware it runs", [this] {
        const std::lock_guard lock(m_mutex);
        sayState();
    })};
}

// --- The connection ----------------------------------------------------------------------------------------

void UpdatableDevice::plug() {
    const std::lock_guard plugging(m_plugMutex);
    disconnect();
    const std::lock_guard lock(m_mutex);
    connect();
    m_isPlugged = true;
}

void UpdatableDevice::unplug() {
    const std::lock_guard plugging(m_plugMutex);
    disconnect();
    const std::lock_guard lock(m_mutex);
    m_isPlugged = false;
}

void UpdatableDevice::connect() {
    m_steps.clear();
    forgetTransfer();
    m_connection = std::make_unique<HidSocketDevice>(
        m_options.socketPath, describe(m_mode),
        Temper::over(m_options.temper,
                     [this](Request request, Bytes& report) { return onRequest(request, report); }));
    sayState();
}

void UpdatableDevice::disconnect() {
    // Only who holds `m_plugMutex` changes the pointer.
    if (m_connection) m_connection->stopServing();
    const std::lock_guard lock(m_mutex);
    m_connection.reset();
    m_mustLeave = false;
}

/// A connection cannot end itself from inside a request, so this thread does that.
void UpdatableDevice::runRestarts() {
    for (;;) {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return m_mustLeave || m_isOff; });
        if (m_isOff) return;
        lock.unlock();
        std::this_thread::sleep_for(50ms);

        const std::lock_guard plugging(m_plugMutex);
        lock.lock();
        if (!m_mustLeave) continue; // somebody has plugged or unplugged it meanwhile
        const std::chrono::milliseconds restartTime = m_restartTime;
        lock.unlock();
        disconnect();
        lock.lock();
        if (m_changed.wait_for(lock, restartTime, [this] { return m_isOff; })) return;
        try {
            if (m_isPlugged) connect();
        } catch (const std::exception& error) {
            say(std::string(error.what()) + "; plug tries again");
        }
    }
}

UpdatableDevice::Status UpdatableDevice::onRequest(Request request, Bytes& report) {
    std::unique_lock lock(m_mutex);
    if (m_mustLeave) return HidSocketDevice::Failed;
    const bool isWrite = request == HidSocketDevice::OutputReport || request == HidSocketDevice::SetFeature;
    if (!isWrite || !isCounted(report)) return handle(request, report);

    m_reports.push_back(report);
    if (m_reports.size() == m_actionAt) {
        const std::function<void()> action = m_action;
        lock.unlock();
        action();
        lock.lock();
    }
    if (m_reports.size() != m_dropOutAt) return handle(request, report);
    m_isPlugged = false;
    restartIn(m_mode);
    if (m_isLastObeyed) handle(request, report);
    return HidSocketDevice::Failed;
}

void UpdatableDevice::sendInput(const Bytes& report) {
    if (m_connection && m_isPlugged) m_connection->sendInput(report);
}

void UpdatableDevice::work(std::chrono::milliseconds duration, std::function<void()> step) {
    if (duration == 0ms && m_steps.empty()) return step();
    const auto begin = m_steps.empty() ? std::chrono::steady_clock::now() : m_steps.back().end;
    m_steps.push_back({begin + duration, std::move(step)});
    m_changed.notify_all();
}

void UpdatableDevice::runSteps() {
    std::unique_lock lock(m_mutex);
    while (!m_isOff) {
        if (m_steps.empty()) {
            m_changed.wait(lock);
        } else if (const auto end = m_steps.front().end; std::chrono::steady_clock::now() < end) {
            m_changed.wait_until(lock, end);
        } else {
            // It stays in the queue meanwhile, so that no later step overtakes it.
            m_steps.front().action();
            m_steps.pop_front();
        }
    }
}

void UpdatableDevice::restartIn(Mode mode) {
    m_mode = mode;
    m_mustLeave = true;
    m_changed.notify_all();
}

bool UpdatableDevice::install(const Bytes& image) {
    if (image.size() < 2) return false;
    m_image = image;
    m_version = static_cast<uint16_t>(image[0] << 8 | image[1]);
    return true;
}

// --- What it tells -----------------------------------------------------------------------------------------

HidSocketDevice::Description UpdatableDevice::describeFirmware(Bytes descriptor) const {
    return {.productId = m_options.productId,
            .versionNumber = m_version,
            .locationId = m_location,
            .product = "Corvex Updatable Headset",
            .serialNumber = m_serialNumber,
            .descriptor = std::move(descriptor)};
}

HidSocketDevice::Description UpdatableDevice::describeLoader(uint16_t productId, Bytes descriptor) const {
    return {.productId = productId,
            .versionNumber = 0x0001,
            .locationId = m_location,
            .product = "Corvex Loader",
            .serialNumber = "",
            .descriptor = std::move(descriptor)};
}

void UpdatableDevice::say(const std::string& sentence) const {
    if (m_options.say) m_options.say(sentence);
}

void UpdatableDevice::sayState() const {
    std::ostringstream version;
    version << std::hex << std::uppercase << m_version;
    say(m_mode == Mode::Loader ? "it is in its loader and waits for firmware"
                               : "it runs version " + version.str());
}

UpdatableDevice::Mode UpdatableDevice::mode() const {
    const std::lock_guard lock(m_mutex);
    return m_mode;
}

UpdatableDevice::Bytes UpdatableDevice::image() const {
    const std::lock_guard lock(m_mutex);
    return m_image;
}

std::vector<UpdatableDevice::Bytes> UpdatableDevice::reports() const {
    const std::lock_guard lock(m_mutex);
    return m_reports;
}

void UpdatableDevice::dropOutAt(size_t number, bool isObeyed) {
    const std::lock_guard lock(m_mutex);
    m_dropOutAt = number;
    m_isLastObeyed = isObeyed;
}

void UpdatableDevice::atReport(size_t number, std::function<void()> action) {
    const std::lock_guard lock(m_mutex);
    m_actionAt = number;
    m_action = std::move(action);
}

void UpdatableDevice::setSerialNumber(std::string number) {
    const std::lock_guard lock(m_mutex);
    m_serialNumber = std::move(number);
}

void UpdatableDevice::setLocation(uint32_t location) {
    const std::lock_guard lock(m_mutex);
    m_location = location;
}

void UpdatableDevice::setRestartTime(std::chrono::milliseconds time) {
    const std::lock_guard lock(m_mutex);
    m_restartTime = time;
}
