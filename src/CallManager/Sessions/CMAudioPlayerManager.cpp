#include "CallManager/Sessions/CMAudioPlayerManager.h"

#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Portico/Clock.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Media/IWaveOutPlayer.h"

#include <algorithm>
#include <chrono>
#include <cwctype>

namespace {

constexpr int32_t kRingCycles = 16;
constexpr std::chrono::seconds kPause{1};

enum PlayStatus : int32_t {
    PlayNoDevice = 0,
    PlayStopped = 1,
    PlayDone = 2,
};

struct PlayerDeleter {
    void operator()(IWaveOutPlayer* player) const { IWaveOutPlayer::freeInstance(player); }
};
using PlayerPointer = std::unique_ptr<IWaveOutPlayer, PlayerDeleter>;

std::wstring deviceText(IWaveOutPlayer& player, int32_t index) {
    std::wstring text = player.getInterface(index);
    std::ranges::transform(text, text.begin(), [](wchar_t character) { return std::towlower(character); });
    return text;
}

struct Outputs {
    int32_t count;
    int32_t headset; ///< the index of the headset's own output, or -1
};

Outputs findOutputs(IWaveOutPlayer& player, int32_t vendorId, int32_t productId) {
    const int32_t count = player.getNumDevices();
    for (int32_t i = 0; i < count; ++i) {
        const std::wstring text = deviceText(player, i);
        LOG_INFO("Found audio device " + utf8(text) + "(" + std::to_string(i) + ")");
        uint16_t vendor = 0, product = 0;
        if (Corvex::get_vid_pid_from_device_path(text, vendor, product) && vendor != 0 && product != 0 &&
            vendor == vendorId && product == productId)
            return {count, i};
    }
    return {count, -1};
}

int32_t playOn(IWaveOutPlayer& player, int32_t index) {
    const int32_t result = player.Play(index);
    if (result < 0)
        LOG_ERROR("Error in playing audio to device " + utf8(deviceText(player, index)) + " Error code " +
                  std::to_string(result));
    return result;
}

} // namespace

struct CMAudioPlayerManager::Worker {
    std::atomic<bool> isStopped = false;
    std::atomic<bool> hasEnded = false;
    std::thread thread;
};

/// The handle of one playback, alive as long as the list has it.
struct CMAudioPlayerManager::Playback : ICMAudioPlayerManager_Player {
    Playback(CMAudioPlayerManager& owner, IWaveOutPlayer& wavePlayer)
        : ICMAudioPlayerManager_Player{&wavePlayer}, manager(owner) {
        const std::lock_guard lock(manager.m_mutex);
        manager.m_players.insert(this);
    }
    ~Playback() {
        const std::lock_guard lock(manager.m_mutex);
        manager.m_players.erase(this);
    }
    Playback(const Playback&) = delete;
    Playback& operator=(const Playback&) = delete;

    CMAudioPlayerManager& manager;
};

CMAudioPlayerManager::CMAudioPlayerManager() = default;

CMAudioPlayerManager::~CMAudioPlayerManager() {
    Stop();
    for (const std::shared_ptr<Worker>& worker : m_workers)
        worker->thread.join();
}

void CMAudioPlayerManager::Play(int32_t vendorId, int32_t productId) {
    FUNCLOG;
    start([=, this](const Worker& worker) { ring(worker, vendorId, productId); });
}

void CMAudioPlayerManager::Play(const std::wstring& file, int32_t vendorId, int32_t productId,
                                int32_t count) {
    FUNCLOG;
    start([=, this](const Worker& worker) { playFile(worker, file, vendorId, productId, count); });
}

void CMAudioPlayerManager::Stop() {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    for (const std::shared_ptr<Worker>& worker : m_workers)
        worker->isStopped = true;
}

void CMAudioPlayerManager::ForceStop(ICMAudioPlayerManager_Player* player) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    if (!m_players.contains(player)) return;
    for (const std::shared_ptr<Worker>& worker : m_workers)
        worker->isStopped = true;
    player->player->ForceStop();
}

int32_t CMAudioPlayerManager::subscribe(CMAudioPlayerManagerEvents* events) {
    return m_events.subscribe(events);
}

int32_t CMAudioPlayerManager::unsubscribe(CMAudioPlayerManagerEvents* events) {
    return m_events.cancel_subscription(events);
}

void CMAudioPlayerManager::start(std::function<void(const Worker&)> work) {
    std::list<std::shared_ptr<Worker>> ended;
    {
        const std::lock_guard lock(m_mutex);
        for (auto worker = m_workers.begin(); worker != m_workers.end();) {
            const auto next = std::next(worker);
            if ((*worker)->hasEnded) ended.splice(ended.end(), m_workers, worker);
            worker = next;
        }
        const auto worker = std::make_shared<Worker>();
        worker->thread = std::thread([worker = worker.get(), work = std::move(work)] {
            Platform::setThreadName("AudioPlayer");
            guarded("a playback failed: ", [&] { work(*worker); });
            worker->hasEnded = true;
        });
        m_workers.push_back(worker);
    }
    for (const std::shared_ptr<Worker>& worker : ended)
        worker->thread.join();
}

void CMAudioPlayerManager::ring(const Worker& worker, int32_t vendorId, int32_t productId) {
    const PlayerPointer player(
        IWaveOutPlayer::getInstance(Corvex::PathUtils::getPathForResourceWithName("ring.wav")));
    const Outputs outputs = findOutputs(*player, vendorId, productId);
    LOG_INFO("Found %d Audio devices", outputs.count);
    for (int32_t cycle = 0; cycle < kRingCycles; ++cycle) {
        Platform::sleepFor(kPause);
        if (worker.isStopped) return;
        for (int32_t i = 0; i < outputs.count && !worker.isStopped; ++i)
            if (i != outputs.headset) playOn(*player, i);
    }
}

void CMAudioPlayerManager::playFile(const Worker& worker, const std::wstring& file, int32_t vendorId,
                                    int32_t productId, int32_t count) {
    const PlayerPointer player(IWaveOutPlayer::getInstance(file));
    Playback playback(*this, *player);
    CMAudioPlayerManagerEventArgs args{.fileName = utf8(file), .playCount = 1, .player = &playback};
    m_events.stable_fire(&CMAudioPlayerManagerEvents::OnPlayBegin, args);

    const Outputs outputs = findOutputs(*player, vendorId, productId);
    args.playCount = 0;
    args.status = PlayNoDevice;
    if (outputs.count > 0)
        args.status = playRepeatedly(worker, *player, outputs.headset, count, args.playCount);
    m_events.stable_fire(&CMAudioPlayerManagerEvents::OnPlayCompleted, args);
}

int32_t CMAudioPlayerManager::playRepeatedly(const Worker& worker, IWaveOutPlayer& player, int32_t output,
                                             int32_t count, int32_t& played) {
    for (;; ++played) {
        if (worker.isStopped) return PlayStopped;
        if (played >= count) return PlayDone;
        const int32_t result = playOn(player, output);
        if (result < 0) return result;
        Platform::sleepFor(kPause);
    }
}
