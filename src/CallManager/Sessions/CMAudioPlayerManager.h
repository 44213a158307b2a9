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

/// The handle of one playback of a file, to be passed to `ForceStop`.
struct ICMAudioPlayerManager_Player {
    IWaveOutPlayer* player;
};

struct CMAudioPlayerManagerEventArgs {
    /// It is 0 in OnPlayBegin. In OnPlayCompleted it is 0 when the computer has no audio device, 1 when the
    /// playback was stopped and 2 when all plays are done. A negative value is the result of the play that
    /// failed, which includes the case that no audio device belongs to the headset.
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
    /// Cuts this playback off at once and ends all others as `Stop` does. It does nothing when the handle is
    /// no longer valid.
    void ForceStop(ICMAudioPlayerManager_Player* player);

    /// Listeners are not owned, and unsubscribing waits for a running call. Both return the result of the
    /// `Observable`.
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
