#include "Api/Devices/SNPayload.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceExtendedInfo.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/NullDevice.h"
#include "Portico/Clock.h"
#include "tests/Support/FakeConnectedDevice.h"
#include "tests/Support/UnsupportedConnectedDeviceSettings.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cwchar>

namespace {

using testing::_;

DMResult writeText(const std::string& text, uint8_t* buffer, int& length) {
    EXPECT_EQ(length, 512);
    length = static_cast<int>(text.copy(reinterpret_cast<char*>(buffer), static_cast<size_t>(length)));
    return DM_RESULT_SUCCESS;
}

/// A first-generation host command: without tattoo numbers.
class Command : public IHostCommandDisposable, public IHostCommandExt {
public:
    void Release() override {}
    MOCK_METHOD(IHostCommandQuery*, getQuery, (), (override));
    MOCK_METHOD(DMResult, setRing, (bool), (override));
    MOCK_METHOD(DMResult, getAudioState, (AudioState&), (const, override));
    MOCK_METHOD(DMResult, setAudioState, (AudioState), (override));
    MOCK_METHOD(DMResult, getMute, (bool&), (const, override));
    MOCK_METHOD(DMResult, registerCommand, (RegistrationType), (override));
    MOCK_METHOD(DMResult, getVersion, (VersionType, wchar_t*, uint32_t), (const, override));
    MOCK_METHOD(bool, isSupported, (FeatureType), (const, override));

    MOCK_METHOD(DMResult, getBatteryLevel, (BatteryLevel&), (const, override));
    MOCK_METHOD(DMResult, getHeadsetsInConference, (uint32_t&), (const, override));
    MOCK_METHOD(DMResult, setHeadsetMute, (bool), (override));
    MOCK_METHOD(DMResult, getHeadsetType, (HeadsetType&), (const, override));
    MOCK_METHOD(DMResult, sendVersionRequest, (), (override));
    MOCK_METHOD(DMResult, setActiveLink, (LineType, bool), (override));
    MOCK_METHOD(DMResult, isLineActive, (LineType, bool&), (const, override));
    MOCK_METHOD(DMResult, isLineConnected, (LineType, bool&), (const, override));
    MOCK_METHOD(DMResult, hold, (LineType, bool), (override));
    MOCK_METHOD(DMResult, getHoldState, (LineType, bool&), (const, override));
    MOCK_METHOD(DMResult, getAudioLinkState, (AudioLinkState&), (const, override));
    MOCK_METHOD(DMResult, isHeadsetDocked, (bool&), (const, override));
    MOCK_METHOD(DMResult, getHeadsetProductName, (wchar_t*, int), (const, override));
    MOCK_METHOD(DMResult, getAudioLocation, (AudioLocation&), (const, override));
    MOCK_METHOD(DMResult, getBatteryInfo, (BTBatteryStatus*, int*, BTChargingStatus*), (const, override));
    MOCK_METHOD(DMResult, getBatteryInfo, (BTBatteryStatus*, int*, BTChargingStatus*, BatteryLevel*),
                (const, override));
    MOCK_METHOD(DMResult, getBatteryInfo,
                (BTBatteryStatus*, int*, BTChargingStatus*, BatteryLevel*, int*, int*), (const, override));
    MOCK_METHOD(DMResult, sendSerialNumberReq, (SerNumDevType), (override));
    MOCK_METHOD(DMResult, getSerialNumber, (SerNumDevType, uint8_t*, int32_t), (const, override));
    MOCK_METHOD(bool, isConstant, (uint16_t), (const, override));
    MOCK_METHOD(DMResult, getProximity, (), (override));
    MOCK_METHOD(DMResult, enableProximity, (bool), (override));
    MOCK_METHOD(DMResult, getHeadsetState, (HeadsetState&), (const, override));
    MOCK_METHOD(DMResult, HeadsetPairing, (bool), (override));
    MOCK_METHOD(DMResult, getAudioStreaming, (bool&), (const, override));
    MOCK_METHOD(DMResult, setInterfaceMixing, (LineType, LineType, bool), (override));
};

class ExtendedCommand : public testing::NiceMock<Command>, public IDeviceExtendedInfo {
public:
    DMResult getProductSerialNumber(SerNumDevType type, uint8_t* buffer, int32_t& length) const override {
        return writeText(type == DEVICE_TYPE_BASE ? "s/n-base" : "s/n-headset", buffer, length);
    }
    DMResult getProductBuildCode(SerNumDevType type, uint8_t* buffer, int32_t& length) const override {
        return type == DEVICE_TYPE_BASE ? DM_RESULT_FAIL : writeText("code", buffer, length);
    }
    DMResult setProductSerialNumber(SerNumDevType, const uint8_t*, int32_t) override {
        return DM_RESULT_FAIL;
    }
    DMResult setProductBuildCode(SerNumDevType, const uint8_t*, int32_t) override { return DM_RESULT_FAIL; }
    DMResult getModelID(SerNumDevType, int32_t&) const override { return DM_RESULT_FAIL; }
    DMResult setSetID(uint16_t, uint16_t, uint16_t, uint16_t) override { return DM_RESULT_FAIL; }
    DMResult getSetID(uint16_t&, uint16_t&, uint16_t&, uint16_t&) const override { return DM_RESULT_FAIL; }
    DMResult setSetIDWriteMode(bool) override { return DM_RESULT_FAIL; }
    DMResult getSetIDWriteMode(bool&) const override { return DM_RESULT_FAIL; }
    DMResult setBootloaderVersion(uint16_t, uint16_t) override { return DM_RESULT_FAIL; }
    DMResult getBootloaderVersion(uint16_t&, uint16_t&) const override { return DM_RESULT_FAIL; }
    DMResult getLanguageVersion(uint16_t&, uint16_t&) const override { return DM_RESULT_FAIL; }
    DMResult getComponentVersion(uint8_t&, uint16_t&, uint16_t&) const override { return DM_RESULT_FAIL; }
    DMResult getTeamsSKU(bool&) const override { return DM_RESULT_FAIL; }
    DMResult getUSBTypeC(bool&) const override { return DM_RESULT_FAIL; }
};

class CommandedDevice : public NullDevice {
public:
    explicit CommandedDevice(IHostCommand* command) : m_command(command) {}
    DMResult getHostCommand(IHostCommand** out) override { return *out = m_command, DM_RESULT_SUCCESS; }
    DMResult getSerialNumber(wchar_t* buffer, int) override {
        return std::wcscpy(buffer, L"usb-01"), DM_RESULT_SUCCESS;
    }

private:
    IHostCommand* const m_command;
};

auto answerNumber(uint8_t first) {
    return [=](SerNumDevType, uint8_t* buffer, int32_t length) {
        std::fill_n(buffer, length, uint8_t{0xAB});
        buffer[0] = first;
        return DM_RESULT_SUCCESS;
    };
}

TEST(SNPayloadTest, GathersTheNumbersOfAnAttachedDevice) {
    const Platform::FasterClock fast(50);
    ExtendedCommand command;
    // The headset's number arrives late; the base has none.
    EXPECT_CALL(command, getSerialNumber(DEVICE_TYPE_HEADSET, _, 16))
        .Times(31)
        .WillRepeatedly(testing::Return(DM_RESULT_DATA_NOT_AVAILABLE));
    EXPECT_CALL(command, getSerialNumber(DEVICE_TYPE_HEADSET, _, 16))
        .WillOnce(testing::Return(DM_RESULT_DATA_NOT_AVAILABLE))
        .WillOnce(answerNumber(0x01))
        .RetiresOnSaturation();
    EXPECT_CALL(command, getSerialNumber(DEVICE_TYPE_BASE, _, 16)).WillRepeatedly(answerNumber(0xFF));
    CommandedDevice device(&command);

    SNPayload numbers = GetSRDIDNumbers(DeviceDecorator(&device));
    EXPECT_EQ(numbers.baseQuellSN, "USB-01");
    EXPECT_EQ(numbers.headsetQuellSN, "01ABABABABABABABABABABABABABABAB");
    EXPECT_EQ(numbers.baseTattooSN, "S/N-BASE");
    EXPECT_EQ(numbers.headsetTattooSN, "S/N-HEADSET");
    EXPECT_EQ(numbers.baseBuildCode, "");
    EXPECT_EQ(numbers.headsetBuildCode, "CODE");

    // Headsets of type 16 tell numbers that are not theirs; and this one stops answering for its quell
    // number.
    ON_CALL(command, getHeadsetType).WillByDefault([](HeadsetType& type) {
        return type = static_cast<HeadsetType>(16), DM_RESULT_SUCCESS;
    });
    numbers = GetSRDIDNumbers(DeviceDecorator(&device));
    EXPECT_EQ(numbers.headsetQuellSN, "");
    EXPECT_EQ(numbers.baseTattooSN, "S/N-BASE");
    EXPECT_EQ(numbers.headsetTattooSN, "");
    EXPECT_EQ(numbers.headsetBuildCode, "");
}

TEST(SNPayloadTest, MissingInterfacesLeaveTheTextsEmpty) {
    testing::NiceMock<Command> firstGeneration;
    ON_CALL(firstGeneration, getSerialNumber).WillByDefault(testing::Return(DM_RESULT_FAIL));
    CommandedDevice device(&firstGeneration);
    EXPECT_EQ(getTattooSN(DeviceDecorator(&device)).first, "");
    EXPECT_EQ(getQuellSN(DeviceDecorator(&device)).first, "USB-01");
    NullDevice none;
    EXPECT_EQ(GetSRDIDNumbers(DeviceDecorator(&none)).baseQuellSN, "");
}

class Settings : public UnsupportedConnectedDeviceSettings {
public:
    DMResult getTattooSerialNumber(uint8_t* buffer, int& length) override {
        return writeText("tattoo", buffer, length);
    }
    DMResult getTattooBuildCode(uint8_t* buffer, int& length) override {
        return writeText("longer-build-code", buffer, length);
    }
};

class ConnectedHeadset : public FakeConnectedDevice {
public:
    using FakeConnectedDevice::FakeConnectedDevice;
    DMResult getDeviceSettings(IConnectedDeviceSettings** out) override {
        return *out = &m_settings, DM_RESULT_SUCCESS;
    }

private:
    Settings m_settings;
};

TEST(SNPayloadTest, GathersTheNumbersOfAConnectedDevice) {
    testing::NiceMock<Command> command;
    CommandedDevice origin(&command);
    ConnectedHeadset headset(FakeAddress(&origin, "a"));
    SNPayload numbers = GetSRDIDConnectedDevice(&headset);
    EXPECT_EQ(numbers.headsetQuellSN, "0A0A0A0A0A0A0A0A0A0A0A0A0A0A0A0A");
    EXPECT_EQ(numbers.headsetTattooSN, "TATTOO");
    EXPECT_EQ(numbers.headsetBuildCode, "LONGER-BUILD-CODE");
    EXPECT_EQ(numbers.baseQuellSN + numbers.baseTattooSN + numbers.baseBuildCode, "");

    ConnectedHeadset unreachable(FakeAddress(nullptr, "a"));
    numbers = GetSRDIDConnectedDevice(&unreachable);
    EXPECT_EQ(numbers.headsetTattooSN, "");
    EXPECT_EQ(GetSRDIDConnectedDevice(nullptr).headsetQuellSN, "");
}

} // namespace
