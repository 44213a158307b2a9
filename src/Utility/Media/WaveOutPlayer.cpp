#include "Utility/Media/WaveOutPlayer.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/SoundDevices.h"
#include "Platform/SoundPlayback.h"

#include <string>

namespace {

std::string hex(uint32_t id) {
    return Converter::ConvertToHexFormattedStr(static_cast<int32_t>(id));
}

} // namespace

IWaveOutPlayer* IWaveOutPlayer::getInstance(const std::wstring& path) {
    return new WaveOutPlayer(path);
}

void IWaveOutPlayer::freeInstance(IWaveOutPlayer* player) {
    delete player;
}

WaveOutPlayer::WaveOutPlayer(const std::wstring& path) : m_path(utf8(path)) {}

int32_t WaveOutPlayer::getNumDevices() {
    FUNCLOG;
    m_outputs.clear();
    for (const Platform::SoundDevice& device : Platform::soundDevices(Platform::SoundDirection::Output)) {
        const std::string& product = device.product.empty() ? device.description : device.product;
        const std::string text = product + "#vid_" + hex(device.vendorId) + "_pid_" + hex(device.productId);
        m_outputs.push_back({device.name, wide(text)});
    }
    return static_cast<int32_t>(m_outputs.size());
}

std::wstring WaveOutPlayer::getInterface(int32_t index) {
    const Output* const output = find(index);
    return output ? output->text : std::wstring();
}

int32_t WaveOutPlayer::Play(int32_t index) {
    FUNCLOG;
    m_isPlaying = true;
    const Output* const output = find(index);
    return output && Platform::playSound(m_path, output->name, m_isPlaying) ? 0 : -1;
}

const WaveOutPlayer::Output* WaveOutPlayer::find(int32_t index) const {
    return index >= 0 && static_cast<size_t>(index) < m_outputs.size()
               ? &m_outputs[static_cast<size_t>(index)]
               : nullptr;
}
