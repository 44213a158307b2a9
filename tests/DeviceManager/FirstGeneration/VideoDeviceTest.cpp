#include "DeviceManager/FirstGeneration/VideoBaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/VideoBaseDeviceListener.h"
#include "DeviceManager/FirstGeneration/VideoBaseHostCommand.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/FamilyDevice.h"

#include <gtest/gtest.h>

namespace {

using namespace Family;
using VideoDevice = AttachedDevice<VideoBaseHostCommand, VideoBaseDeviceEvents, VideoBaseDeviceListener>;

DMResult receive(VideoDevice& video, const Bytes& report) {
    return video.events().setInputReport(report.data(), static_cast<int32_t>(report.size()));
}

TEST(VideoDevice, everyPressIsAnEvent) {
    VideoDevice video(device(0x3001));
    DeviceEventsRecorder recorder(video.events());
    // clang-format off
    const std::pair<Bytes, const char*> reports[] = {
        {buttons({0xB1, 0xB5}), "button 0; button 0"},
        {buttons({0xB1, 0xB5}), ""},
        {buttons({0xB1, 0xB7}), "button 0"},
        {buttons({}),           ""},
    };
    // clang-format on
    for (const auto& [report, events] : reports) {
        EXPECT_EQ(receive(video, report), DM_RESULT_SUCCESS);
        EXPECT_EQ(recorder.log.take(), events);
    }
    feedBrokenReports(video.events(), {buttons({0xB1, 0xB7})});

    ListenerRecorder calls(video.listener());
    EXPECT_EQ(video.listener().registerCallback(&calls), DM_RESULT_FAIL) << "registered already";
    EXPECT_EQ(video.listener().ring(true), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(value(&IDeviceListener::getMute)(video.listener()), -5);
    EXPECT_EQ(video.listener().unregisterCallback(&calls), DM_RESULT_SUCCESS);
}

TEST(VideoDevice, withoutButtons) {
    VirtualDevice::Description description = VirtualDevice::standard();
    description.descriptor = DescriptorBuilder(0xFFA0, 3).value(DescriptorBuilder::Input, 1, 0x30, 8).build();
    VideoDevice video(description);
    EXPECT_EQ(receive(video, {1, 1}), DM_RESULT_FAIL);
}

} // namespace
