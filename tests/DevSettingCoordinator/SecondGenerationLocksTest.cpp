// labels: threads
// Locks on the virtual second-generation headset, plugged in or behind its base.
#include "Api/Devices/IConnectedDevice.h"
#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "tests/DevSettingCoordinator/SettingRecords.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tools/virtual-headset/WqIds.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

using namespace VirtualWq;

namespace {

using Commands = std::vector<std::pair<uint16_t, Bytes>>;

/// The parameter tells whether the headset is a child.
class SecondGenerationLocks : public testing::TestWithParam<bool> {
protected:
    SecondGenerationLocks() {
        unit.wq().setValue(0x0A02, u16(VirtualWqDevice::kProductId), address);
        devices.manager->registerCallback(&arrivals);
        unit.plug();
        device = arrivals.arrivals(1).at(0).device;
        devices.manager->unregisterCallback(&arrivals);
    }

    DeviceSettingSetter start() {
        if (!GetParam()) return coordinator.StartDeviceSettings(VirtualWqDevice::kProductId);
        if (!device->isAttached()) device->attach();
        IHostCommand* command = nullptr;
        device->getHostCommand(&command);
        IConnectedDevice* child = nullptr;
        dynamic_cast<BaseHostCommand2&>(*command).getConnectedHeadset(&child);
        return coordinator.StartConnectedDeviceSettings(0, {device, child});
    }

    Commands commands() const {
        Commands sent;
        for (const Packet& packet : unit.requests())
            if (packet.type == PerformCommand && packet.address == address)
                sent.emplace_back(packet.id(), packet.arguments());
        return sent;
    }
    static Commands::value_type locks(const std::vector<uint16_t>& ids) {
        return {Id::kLocks, wordArray(ids)};
    }

    ManagedDevices devices{1};
    ArrivalRecorder arrivals;
    const Address address = GetParam() ? kHeadsetAddress : kRoot;
    VirtualWqDevice unit{GetParam() ? Model::base() : Model::corded()};
    std::shared_ptr<IDevice> device;
    DeviceSettingsCoordinator coordinator;
    const std::vector<DevSettingDataLockable> list = {setting(8, "1", LOCK_STATE_LOCKED),
                                                      setting(47, "1", LOCK_STATE_UNLOCKED)};
};
INSTANTIATE_TEST_SUITE_P(, SecondGenerationLocks, testing::Bool(),
                         [](const auto& kind) { return kind.param ? "Child" : "Attached"; });

TEST_P(SecondGenerationLocks, ALockableWriteUnlocksWritesAndLocks) {
    EXPECT_EQ(start().GroupSet(list, false), DeviceSettingSetter::Failures());
    EXPECT_EQ(commands(), (Commands{locks({}), {0x0204, {1}}, locks({0x0204})}));
    EXPECT_EQ(lockFileText("deviceABD.config"), "{\n\t\"0\" : 8\n}\n");
}

TEST_P(SecondGenerationLocks, TheDevicesOwnLocksSurviveALateAnswer) {
    unit.wq().setValue(Id::kLocks, wordArray({0x0408}), address);
    unit.wq().addFault({.effect = Fault::Hold, .type = GetSetting, .id = Id::kLocks, .times = 1});
    DeviceSettingSetter setter = start();
    EXPECT_TRUE(setter.getLocked().empty());
    unit.wq().release();
    setter.GroupSet(list, false);
    EXPECT_EQ(unit.wq().value(Id::kLocks, address), wordArray({0x0204, 0x0408}));
}

TEST_P(SecondGenerationLocks, RefusedLocksAreSentTwiceAndLogged) {
    const LogCapture log(LogLevelInfo);
    unit.wq().addFault({.effect = Fault::Refuse, .type = PerformCommand, .id = Id::kLocks});
    start().GroupSet(list, false);
    EXPECT_EQ(std::ranges::count(commands(), locks({0x0204})), 2);
    EXPECT_EQ(log.count("The device did not take its locks"), 1);
}

} // namespace
