#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// A device's whole configuration. The layout is fixed; the entries that have only a number are applied to no
/// current device.
struct DeviceSettings {
    template <typename Value>
    struct Entry {
        Value value{};
        bool flag = false;
    };

    Entry<bool> entry1;
    Entry<int32_t> entry2;
    Entry<bool> entry3{true};
    Entry<int32_t> entry4{2};
    Entry<bool> entry5;
    Entry<int32_t> entry6;
    Entry<bool> entry7;
    Entry<int32_t> entry8{1};
    Entry<AudioBandwidth> voipBandwidth{AUDIO_BANDWIDTH_NARROW_BAND};
    Entry<int32_t> entry10{1};
    Entry<bool> entry11{true};
    Entry<bool> entry12{true};
    Entry<bool> entry13{true};
    Entry<bool> entry14{true};
    Entry<int32_t> entry15{4};
    Entry<VolumeLevel> muteToneVolume{VOLUME_LEVEL_LOW};
    Entry<ActiveCallRing> activeCallRing{ACTIVE_CALL_RING_RING_ONCE};
    Entry<int32_t> entry18;
    Entry<int32_t> entry19;
    Entry<bool> answerOnDon;
    Entry<bool> autoTransfer;
    Entry<bool> autoPause;
    Entry<bool> lockHookswitch;
    Entry<bool> entry24;
    Entry<bool> audioSensing;
    Entry<bool> dialTone;
    Entry<bool> entries27To41[15];
    bool applied = false;
};
