#pragma once

#include "tests/Support/EventRecorder.h"
#include "tests/Support/FamilyDevice.h"
#include "tests/Support/RecordingMixer.h"

#include <gtest/gtest.h>

#include <string>

/// A test with one virtual device, its handlers and a record of its events and of its calls to the mixer.
template <typename Command, typename Events, typename Listener = BaseDeviceListener>
class FamilyTest : public testing::Test {
protected:
    explicit FamilyTest(const VirtualDevice::Description& description = Family::device())
        : headset(description) {}
    ~FamilyTest() override { headset.device->detach(); } // no more events for the recorder

    /// Hands a report straight to the decoder and answers its events.
    std::string receive(const Family::Bytes& report) {
        EXPECT_EQ(events.setInputReport(report.data(), static_cast<int32_t>(report.size())),
                  DM_RESULT_SUCCESS);
        return recorder.log.take();
    }

    RecordingMixer mixer;
    AttachedDevice<Command, Events, Listener> headset;
    VirtualDevice& unit = headset.unit;
    Command& command = headset.command();
    Events& events = headset.events();
    DeviceEventsRecorder recorder{events};
};
