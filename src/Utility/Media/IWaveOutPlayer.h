#pragma once

#include <cstdint>
#include <string>

/// Plays one audio file, from its start to its end, on a chosen audio output.
class IWaveOutPlayer {
public:
    /// Never returns null; whether the file can be played shows in `Play`. End the player with
    /// `freeInstance`.
    static IWaveOutPlayer* getInstance(const std::wstring& path);
    /// Null is ignored.
    static void freeInstance(IWaveOutPlayer* player);

    /// Lists the outputs anew, numbers them from 0 and returns how many there are, or 0 when the list cannot
    /// be read. Never call it while `Play` runs.
    virtual int32_t getNumDevices() = 0;
    /// Returns "<product>#vid_<hex>_pid_<hex>", with "0" for an unknown id, or an empty text for an index
    /// that is not listed.
    virtual std::wstring getInterface(int32_t index) = 0;
    /// Plays the file on the output with this index. Returns 0 when the file has been heard or was stopped,
    /// and -1 when it cannot be played.
    virtual int32_t Play(int32_t index) = 0;
    /// Ends a running `Play` within a quarter of a second. It may be called from any thread.
    virtual void ForceStop() = 0;
    virtual ~IWaveOutPlayer() = default;
};
