#pragma once

#include "Utility/Media/IWaveOutPlayer.h"

#include <atomic>
#include <string>
#include <vector>

/// The player over the sound server.
class WaveOutPlayer : public IWaveOutPlayer {
public:
    explicit WaveOutPlayer(const std::wstring& path);

    int32_t getNumDevices() override;
    std::wstring getInterface(int32_t index) override;
    int32_t Play(int32_t index) override;
    void ForceStop() override { m_isPlaying = false; }

private:
    struct Output {
        std::string name; ///< the sound server's name for the output
        std::wstring text;
    };

    const Output* find(int32_t index) const;

    const std::string m_path;
    std::vector<Output> m_outputs;
    std::atomic<bool> m_isPlaying = false;
};
