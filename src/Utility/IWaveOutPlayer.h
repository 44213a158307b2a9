#pragma once

#include <cstdint>
#include <string>

/// Plays one audio file, from its start to its end, on a chosen audio output.
class IWaveOutPlayer {
public:
    /// Never null; whether the file can be played shows in `Play`. End it with `freeInstance`.
    static IWaveOutPlayer* getInstance(const std::wstring& path);
    /// Null is ignored.
    static void freeInstance(IWaveOutPlayer* player);

    /// Lists the outputs anew, numbers them from 0 and answers how many there are; 0 when the list cannot be
    /// read. Never while `Play` runs.
    virtual int32_t getNumDevices() = 0;
    /// "<product>#vid_<hex>_pid_<hex>" with "0" for an unknown id; empty for an index that is not listed.
    virtual std::wstring getInterface(int32_t index) = 0;
    /// Returns when the file has been heard or was stopped (0), or when it cannot be played (-1).
    virtual int32_t Play(int32_t index) = 0;
    /// Ends a running `Play` within a quarter of a second. From any thread.
    virtual void ForceStop() = 0;
    virtual ~IWaveOutPlayer() = default;
};
