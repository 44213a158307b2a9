#pragma once

#include "Platform/SoundDevices.h"

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

enum eAudioDeviceNotificationEvent { AudioDeviceAdded = 0, AudioDeviceRemoved = 1 };

struct AudioDeviceInfo {
    std::wstring name;
    std::wstring deviceId; ///< place, vendor and product: "14100000_vid_1234_pid_5678"
    std::wstring transport;
    uint16_t productId = 0;
    uint16_t vendorId = 0;
};

/// The sound server's USB devices. The outputs and inputs with one bus path are one device, and that path is
/// its audio device id. The questions may be asked from any thread; each goes to the server.
class MacAudioDevice {
public:
    /// Runs on a thread of this object. When one change both removes and adds devices, the removals come
    /// first.
    using Callback = std::function<void(eAudioDeviceNotificationEvent, const std::string& audioDeviceId)>;
    enum EndPointType { None = 0, Input = 1, Output = 2, Both = 3 };

    explicit MacAudioDevice(Callback callback) : m_callback(std::move(callback)) {}
    ~MacAudioDevice() { UnInit(); }
    MacAudioDevice(const MacAudioDevice&) = delete;
    MacAudioDevice& operator=(const MacAudioDevice&) = delete;

    /// Begins to watch; the devices present are not reported. Returns 0, or -1 without a sound server. While
    /// there is none, at the start or later, the watch looks for one. Devices are reported as removed with
    /// their server, and as added with a new one.
    int Init();
    /// Waits for a running callback.
    void UnInit();

    /// These leave out a device whose name, vendor or product the server does not tell.
    static std::optional<AudioDeviceInfo> getAudioDeviceInfo(const std::string& audioDeviceId);
    static std::vector<AudioDeviceInfo> getAttachedAudioDevices();
    static EndPointType getEndPointType(const std::string& audioDeviceId);

private:
    bool watch();
    void run();
    void updateAudioDevicesList();

    const Callback m_callback;
    std::mutex m_mutex; ///< guards the two flags
    std::condition_variable m_wake;
    bool m_hasChanged = false;
    bool m_isEnding = false;

    // Used by the thread while it runs.
    std::set<std::string> m_ids;
    std::unique_ptr<Platform::SoundWatch> m_watch;
    std::thread m_thread;
};
