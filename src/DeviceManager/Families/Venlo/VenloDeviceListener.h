#pragma once

#include "DeviceManager/FirstGeneration/BaseDisplayDeviceListener.h"

/// These displays have no presence 0, so the listener sends presence 1 in its place.
class VenloDeviceListener final : public BaseDisplayDeviceListener {
public:
    using BaseDisplayDeviceListener::BaseDisplayDeviceListener;
    DMResult setPresence(DDSoftphoneID softphone, DDPresence presence) override {
        return BaseDisplayDeviceListener::setPresence(softphone, presence == 0 ? 1 : presence);
    }
};
