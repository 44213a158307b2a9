#include "DeviceManager/Common/HeadsetMixer.h"

#include "Api/Devices/IDevice.h"
#include "Base/Trace.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/HID/HidAccess.h"

#include <atomic>
#include <iterator>
#include <mutex>

namespace {

std::atomic<IAudioMixer*> s_substitute = nullptr;

} // namespace

void HeadsetMixer::substitute(IAudioMixer* mixer) {
    s_substitute = mixer;
}

void HeadsetMixer::Detach::operator()(IAudioMixer* mixer) const {
    mixer->detach();
    mixer->Release();
}

struct HeadsetMixer::Shared {
    std::mutex mutex;
    uint64_t report = 0; ///< the number of the last report that changed the volume
    const HeadsetMixer* claimant = nullptr;
};

HeadsetMixer::HeadsetMixer(IDevice* device) : m_device(device), m_shared(sharedByDevice<Shared>(device)) {}

HeadsetMixer::~HeadsetMixer() = default;

bool HeadsetMixer::isAttached() const {
    const std::lock_guard lock(m_shared->mutex);
    return m_mixer != nullptr;
}

bool HeadsetMixer::claimReport() {
    const uint64_t report = hidal_current_report_number();
    if (report == 0) return true;
    if (report <= m_shared->report) return report == m_shared->report && m_shared->claimant == this;
    m_shared->report = report;
    m_shared->claimant = this;
    return true;
}

IAudioMixer& HeadsetMixer::mixer() {
    if (m_mixer) return *m_mixer;
    LOG_INFO("Attaching to audio mixer");
    IAudioMixer* found = s_substitute;
    if (!found && (getAudioMixer(&found) == -1 || !found)) return m_none;
    wchar_t name[1024] = {};
    m_device->getProductName(name, std::size(name));
    if (found->attach(name)) {
        m_mixer.reset(found);
        return *found;
    }
    LOG_WARN("Mixer Attach failed");
    found->Release();
    return m_none;
}

void HeadsetMixer::increaseVolume() {
    const std::lock_guard lock(m_shared->mutex);
    if (!claimReport()) return;
    IAudioMixer& found = mixer();
    if (m_mixer) LOG_DEBUG("Incrementing audio mixer volume");
    found.incrementVolume();
}

void HeadsetMixer::decreaseVolume() {
    const std::lock_guard lock(m_shared->mutex);
    if (!claimReport()) return;
    IAudioMixer& found = mixer();
    if (m_mixer) LOG_DEBUG("Decrementing audio mixer volume");
    found.decrementVolume();
}

void HeadsetMixer::muteMicrophone(bool mute) {
    const std::lock_guard lock(m_shared->mutex);
    IAudioMixer& found = mixer();
    if (found.getMicrophoneMute() == mute) return;
    if (m_mixer) LOG_DEBUG("Setting audio mixer mute: ");
    found.setMicrophoneMute(mute);
}

void HeadsetMixer::setVolumeLevel(float level) {
    const std::lock_guard lock(m_shared->mutex);
    if (!claimReport()) return;
    if (auto* const levels = dynamic_cast<IAudioMixerExt*>(&mixer())) levels->setVolumeLevel(level);
}
