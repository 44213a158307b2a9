#pragma once

#include "DeviceManager/FirstGeneration/BaseDisplayDeviceListener.h"

/// These displays know no presence 0; 1 is the one that they show for it.
class VenloDeviceListener final : public BaseDisplayDeviceListener {
public:
    using BaseDisplayDeviceListener::BaseDisplayDeviceListener;
    DMResult setPresence(DDSoftphoneID softphone, DDPresence presence) override {
        return BaseDisplayDeviceListener::setPresence(softphone, presence == 0 ? 1 : presence);
    }
};
