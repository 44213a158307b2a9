#pragma once

#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IHostCommand.h"
#include "DeviceManager/HID/HidAccess.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"

#include <gtest/gtest.h>

#include <deque>
#include <memory>
#include <stdexcept>
#include <string>

/// A virtual second-generation device and one object of it, with recorders on its decoder and its listener.
/// The clock runs at its own speed, since the opening of a session has only half a second.
class SecondGenerationFixture : public testing::Test {
protected:
    SecondGenerationFixture() { devices.manager->registerCallback(&arrivals); }
    ~SecondGenerationFixture() override {
        device.reset();
        devices.stop();
    }

    /// Plugs the device in and makes an object of it that is not attached. Until `signOn`, every answer is
    /// awaited: the first one has only a second otherwise, and may need more on a busy computer.
    void plug(VirtualWq::Model model) {
        hidal_set_patient(true);
        device.reset();
        m_tellsVersions = !model.versionValues.empty();
        unit = std::make_unique<VirtualWqDevice>(std::move(model));
        unit->plug();
        arrivals.arrivals(++m_plugged);
        IDevice* made = nullptr;
        devices.manager->getDevice(unit->path().c_str(), &made);
        if (!made) throw std::runtime_error("The device is not served.");
        device.reset(made);
        device->getHostCommand(&command);
        device->getDeviceEvents(&decoder);
        device->getDeviceListener(&listener);
        events = &m_events.emplace_back(*decoder);
        heard = &m_heard.emplace_back(*listener);
    }

    /// Attaches it and signs on as the call manager does, then forgets the events so far.
    void signOn() {
        device->attach();
        EXPECT_EQ(command->registerCommand(REGISTRATION_EXSIGNCM), DM_RESULT_SUCCESS);
        hidal_set_patient(false);
        if (m_tellsVersions) {
            EXPECT_TRUE(eventually([&] { return events->log.take().find("base 48") != std::string::npos; }));
        }
        heard->log.take();
    }

    DMResult feed(const VirtualWq::Bytes& report) {
        return decoder->setInputReport(report.data(), static_cast<int32_t>(report.size()));
    }

    IDeviceExtInternal& extension() {
        return dynamic_cast<IDeviceExtInternal&>(*devices.manager->getDeviceExtension(device.get(), false));
    }

    ArrivalRecorder arrivals;
    ManagedDevices devices{1};
    std::unique_ptr<VirtualWqDevice> unit;
    std::unique_ptr<IDevice, IDisposableDeleter> device;
    IHostCommand* command = nullptr;
    IDeviceEvents* decoder = nullptr;
    IDeviceListener* listener = nullptr;
    DeviceEventsRecorder* events = nullptr;
    ListenerRecorder* heard = nullptr;

private:
    size_t m_plugged = 0;
    bool m_tellsVersions = false;
    // A released device that is still in use may fire until the device manager ends.
    std::deque<DeviceEventsRecorder> m_events;
    std::deque<ListenerRecorder> m_heard;
};
