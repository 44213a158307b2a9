#pragma once

#include "Platform/ChildProcess.h"
#include "Protocols/UsbDfu/DfuFirmware.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/Usb/SimulatedDfuDevice.h"

#include <gtest/gtest.h>

#include <fstream>
#include <memory>
#include <numeric>
#include <string>
#include <vector>

/// The module in DFU mode, an image of 150 bytes for it, and a folder for files.
class DfuFixture : public testing::Test {
protected:
    using Bytes = SimulatedUsbDevice::Bytes;

    explicit DfuFixture(int clockFactor = 10) : fast(clockFactor) {
        std::iota(bytes.begin(), bytes.end(), 1);
        image.setData(bytes.data(), bytes.size());
    }

    std::string file(const char* name) const { return home.path() / name; }
    static Bytes read(const std::string& path) {
        std::ifstream stream(path, std::ios::binary);
        return Bytes(std::istreambuf_iterator<char>(stream), {});
    }
    static void write(const std::string& path, const Bytes& content) {
        std::ofstream(path, std::ios::binary) << std::string(content.begin(), content.end());
    }
    static Bytes dataOf(const xj::DfuFirmware& firmware) {
        return {firmware.data(), firmware.data() + firmware.size()};
    }
    static bool succeeds(const std::string& program, const std::vector<std::string>& arguments) {
        const auto child = Platform::ChildProcess::start(program, arguments);
        return child && child->wait() && child->exitCode() == 0;
    }

    SimulatedUsbBus bus;
    const TemporaryHome home;
    const Platform::FasterClock fast;
    std::shared_ptr<SimulatedDfuDevice> module = bus.plug(std::make_shared<SimulatedDfuDevice>());
    Bytes bytes = Bytes(150);
    xj::DfuFirmware image;
};
