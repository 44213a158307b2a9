#pragma once

#include "Base/Observable.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <thread>

class IWaveOutPlayer;

/// One playback of a file; what `ForceStop` takes.
struct ICMAudioPlayerManager_Player {
    IWaveOutPlayer* player;
};

struct CMAudioPlayerManagerEventArgs {
    /// 0 in OnPlayBegin. In OnPlayCompleted: 0 no audio device, 1 stopped, 2 all plays done, negative the
    /// result of the play that failed (also when no audio device belongs to the headset).
    int32_t status = 0;
    std::string fileName;
    int32_t playCount = 0; ///< completed plays; 1 in OnPlayBegin
    /// Valid from OnPlayBegin until OnPlayCompleted returns.
    ICMAudioPlayerManager_Player* player = nullptr;
};

/// Calls come on the playback's own thread. Results are ignored.
class CMAudioPlayerManagerEvents {
public:
    virtual bool OnPlayBegin(const CMAudioPlayerManagerEventArgs& args) = 0;
    virtual bool OnPlayCompleted(const CMAudioPlayerManagerEventArgs& args) = 0;

protected:
    virtual ~CMAudioPlayerManagerEvents() = default;
};

/// Plays wave files on the computer's audio outputs, each playback on a thread of its own. May be used from
/// any thread; never destroyed from one of its events.
class CMAudioPlayerManager {
public:
    CMAudioPlayerManager();
    /// Stops everything and waits for its end: at most the rest of a file and one second.
    virtual ~CMAudioPlayerManager();
    CMAudioPlayerManager(const CMAudioPlayerManager&) = delete;
    CMAudioPlayerManager& operator=(const CMAudioPlayerManager&) = delete;

    /// Rings on every output but that of the headset with these ids: 16 times, each after a pause of a
    /// second.
    void Play(int32_t vendorId, int32_t productId);
    /// Plays the file `count` times on the output of the headset with these ids. Only this fires events.
    void Play(const std::wstring& file, int32_t vendorId, int32_t productId, int32_t count);
    /// Ends all playbacks at their next check: after the file that sounds now, or after the pause.
    void Stop();
    /// Ends the running file of this playback at once, and all others as `Stop`. Handles that are gone are
    /// ignored.
    void ForceStop(ICMAudioPlayerManager_Player* player);

    /// Listeners are not owned; unsubscribing waits for a running call. Answers the observer list's result.
    int32_t subscribe(CMAudioPlayerManagerEvents* events);
    int32_t unsubscribe(CMAudioPlayerManagerEvents* events);

private:
    struct Worker;
    struct Playback;

    void start(std::function<void(const Worker&)> work);
    void ring(const Worker& worker, int32_t vendorId, int32_t productId);
    void playFile(const Worker& worker, const std::wstring& file, int32_t vendorId, int32_t productId,
                  int32_t count);
    static int32_t playRepeatedly(const Worker& worker, IWaveOutPlayer& player, int32_t output, int32_t count,
                                  int32_t& played);

    std::mutex m_mutex; ///< guards the two lists; never held while a file plays or an event is fired
    std::list<std::shared_ptr<Worker>> m_workers;
    std::set<ICMAudioPlayerManager_Player*> m_players; ///< the handles that are alive
    Observable<CMAudioPlayerManagerEvents> m_events;
};
