#include "DeviceManager/Common/HeadsetMixer.h"

#include "Api/Devices/IDevice.h"
#include "Base/Trace.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/HID/HidAccess.h"

#include <atomic>
#include <iterator>
#include <map>
#include <mutex>
#include <string>

namespace {

std::atomic<IAudioMixer*> s_substitute = nullptr;

/// The microphones that are muted here, by the name under which the sound system knows the headset.
class MutedMicrophones {
public:
    void set(IDevice& device, bool mute) {
        const std::lock_guard lock(m_mutex);
        if (mute)
            m_visits[nameOf(device)] = visitOf(&device);
        else
            m_visits.erase(nameOf(device));
    }
    /// Whether it was muted before the headset was last plugged in.
    bool isLeftOver(IDevice& device) const {
        const std::lock_guard lock(m_mutex);
        const auto visit = m_visits.find(nameOf(device));
        return visit != m_visits.end() && visit->second != visitOf(&device);
    }

    static std::wstring nameOf(IDevice& device) {
        wchar_t name[1024] = {};
        device.getProductName(name, std::size(name));
        return name;
    }

private:
    mutable std::mutex m_mutex;
    std::map<std::wstring, DeviceVisit> m_visits;
};
MutedMicrophones s_muted;

IAudioMixer* makeMixer() {
    IAudioMixer* made = s_substitute;
    return made || getAudioMixer(&made) != -1 ? made : nullptr;
}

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

HeadsetMixer::HeadsetMixer(IDevice* device) : m_device(device), m_shared(sharedByDevice<Shared>(device)) {
    // The sound system lists a headset some time after it has been plugged in.
    if (s_muted.isLeftOver(*device)) m_opening.StartPeriodically([this] { openAfterReturn(); }, 500);
}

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
    IAudioMixer* const found = makeMixer();
    if (!found) return m_none;
    if (found->attach(MutedMicrophones::nameOf(*m_device).c_str())) {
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
    if (m_mixer) s_muted.set(*m_device, mute);
}

void HeadsetMixer::openAfterReturn() {
    const std::lock_guard lock(m_shared->mutex);
    if (s_muted.isLeftOver(*m_device) && --m_triesLeft > 0) {
        const std::unique_ptr<IAudioMixer, Detach> found(makeMixer());
        if (!found || !found->attach(MutedMicrophones::nameOf(*m_device).c_str())) return;
        found->setMicrophoneMute(false);
        s_muted.set(*m_device, false);
    }
    m_opening.Stop();
}

void HeadsetMixer::setVolumeLevel(float level) {
    const std::lock_guard lock(m_shared->mutex);
    if (!claimReport()) return;
    if (auto* const levels = dynamic_cast<IAudioMixerExt*>(&mixer())) levels->setVolumeLevel(level);
}
