#include "Protocols/CxAudioHidLib/CxAudioHidDevFactory.h"
#include "Protocols/CxAudioHidLib/PlainFunctions.h"
#include "Protocols/CxAudioHidLib/SRecords.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/Usb/SimulatedPatchChip.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <memory>
#include <numeric>
#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace {

using namespace CxAudio;
using Chip = SimulatedPatchChip;
using Bytes = Chip::Bytes;

class PatchChipTest : public testing::Test {
protected:
    ~PatchChipTest() override { CxAudioHidDevDisconnect(); }

    void make(int type) { chip = std::make_shared<Chip>(type); }
    /// Leaves the object with the library's own reference.
    void connect() {
        device = CxAudioHidDevConnectByConnection(chip->connectDirectly(), nullptr);
        ASSERT_TRUE(device);
        device->Release();
    }
    Status patch(const std::string& content) {
        std::ofstream(path) << content;
        _MEMOP_FEEDBACK feedback;
        return device->EepromPatch(PatchOption::kWrite | PatchOption::kVerify, path.c_str(), &feedback);
    }
    std::string text(Status (*read)(ICxAudioHidDev*, char*, uint32_t)) {
        char buffer[64] = {};
        EXPECT_EQ(read(device, buffer, sizeof buffer), Status::Ok);
        return buffer;
    }

    /// 1 KiB with the layout "S" 3 and a serial number's descriptor.
    static Bytes layout(uint8_t fill, uint16_t vendorId, uint16_t serialAddress = 0x300,
                        uint8_t serialLength = 22) {
        Bytes bytes(0x400, fill);
        std::ranges::copy(Bytes{'S', 3}, &bytes[41]);
        std::memcpy(&bytes[44], &vendorId, 2);
        std::memcpy(&bytes[56], &serialAddress, 2);
        if (serialAddress < bytes.size()) std::ranges::copy(Bytes{serialLength, 3}, &bytes[serialAddress]);
        return bytes;
    }
    void makeWithSerialNumber(int type = 5) {
        make(type);
        const Bytes bytes = layout(0x10, chip->vendorId);
        std::copy(bytes.begin() + 2, bytes.end(), chip->eeprom.begin() + 2);
        if (type == 3) chip->eeprom[41] = 's';
        connect();
    }
    static std::string fileOf(const Bytes& bytes, char signature = '8') {
        std::string file;
        for (uint32_t at = 0; at < bytes.size(); at += 32)
            file += Chip::record(at, {bytes.begin() + at, bytes.begin() + at + 32});
        return file + Chip::record(0x400, {'C', 'X', static_cast<uint8_t>(signature)});
    }

    const TemporaryHome home;
    const std::string path = home.path() / "file.ptc";
    std::shared_ptr<Chip> chip;
    ICxAudioHidDev* device = nullptr;
};

TEST_F(PatchChipTest, EveryFamilyIsIdentifiedAndTakesOnlyItsOwnPatch) {
    // clang-format off
    const struct { const char* code; const char* version; const char* firmware; uint16_t resetRegister; uint8_t reset; } families[] = {
        {"CX20562",     "B0", "00.33.00.00", 0x1671, 0x81},
        {"CX20702-21Z", "B1", "00.16.00.00", 0x400,  0},
        {"CX20772",     "B0", "00.16.00.00", 0x400,  0x40},
        {"CX20762",     "A0", "00.16.00.00", 0x400,  0},
        {"CX20852",     "00", "00.16.00.00", 0x400,  0x40},
        {"CX20002",     "00", "00.16.00.00", 0x400,  0x40},
        {"CX21982",     "00", "00.16.00.00", 0x400,  0x40},
        {"CX20982",     "00", "00.16.00.00", 0x400,  0x40},
    };
    // clang-format on
    for (int type = 0; const auto& family : families) {
        SCOPED_TRACE(type);
        make(type);
        chip->capabilities = type < 5 ? "A;RESET;B" : "";
        connect();
        EXPECT_EQ(text(ICxAudioHidDev_DeviceGetChipCodeString), family.code);
        EXPECT_EQ(text(ICxAudioHidDev_DeviceGetChipVersionString), family.version);
        EXPECT_EQ(text(ICxAudioHidDev_DeviceGetFirmwareVersionString), family.firmware);
        EXPECT_EQ(text(ICxAudioHidDev_DeviceGetSerialNumberString), "");

        EXPECT_EQ(patch(Chip::samplePatch((type + 1) % 8)), Status::PatchForWrongDevice);
        EXPECT_EQ(chip->eepromWrites, 0u);
        EXPECT_EQ(patch(Chip::samplePatch(type)), Status::Ok);
        EXPECT_EQ(chip->eepromAt(0x200, 40), Chip::sampleBytes(type++));
        EXPECT_TRUE(chip->isBootable());

        EXPECT_EQ(device->DeviceReset(), family.reset ? Status::Ok : Status::NotImplemented);
        EXPECT_EQ(chip->registers[family.resetRegister], family.reset);
    }
    CxAudioHidDevDisconnect();
    EXPECT_EQ(ICxAudioHidDev_DeviceReset(device), Status::InvalidInterface);
    EXPECT_EQ(ICxAudioHidDev_PropertyGet(device, 1), kUnknown);
}

TEST_F(PatchChipTest, WithoutARunningUpgraderTheEepromOfType0StaysUntouched) {
    make(0);
    chip->playsUpgrader = false;
    connect();
    EXPECT_EQ(patch(Chip::samplePatch(0)), Status::MemoryNotPatchable);
    EXPECT_EQ(chip->eepromWrites, 0u);
}

TEST_F(PatchChipTest, AnEarlyChipStaysMarkedInvalidThoughTheFileHoldsTheMagicByte) {
    for (const int type : {0, 3}) {
        make(type);
        connect();
        const std::string file = Chip::record(0, {0x4C, 5}) + Chip::samplePatch(type);
        chip->badCell = 0x210;
        EXPECT_EQ(patch(file), Status::PatchVerificationFailed);
        EXPECT_FALSE(chip->isBootable());
        chip->badCell = 0; // the magic byte itself
        connect();
        EXPECT_EQ(patch(file), Status::PatchVerificationFailed);
        chip->badCell.reset();
        connect();
        EXPECT_EQ(patch(file), Status::Ok);
        EXPECT_TRUE(chip->isBootable());
    }
}

TEST_F(PatchChipTest, RevisionATakesAPatchBelowItsFirmwareAndAFirmwareVoidsThatPatch) {
    make(1);
    chip->registers[0x4B8] = 2;
    connect();
    EXPECT_EQ(patch(Chip::samplePatch(1)), Status::PatchForWrongFirmware);
    std::ranges::copy(Bytes{'S', 2}, &chip->eeprom[41]);
    chip->eeprom[16] = 0x02; // the firmware begins at 0x200
    EXPECT_EQ(patch(Chip::samplePatch(1)), Status::PatchConflictsWithEepromSize);
    EXPECT_EQ(chip->eepromWrites, 0u);
    chip->eeprom[16] = 0x03;
    EXPECT_EQ(patch(Chip::record(20, {'P', 1, 2}) + Chip::samplePatch(1)), Status::Ok);

    const std::string_view copyright = "(C) CONEXANT";
    const std::string firmware = Chip::record(2, {copyright.begin(), copyright.end()});
    const Bytes before = chip->eeprom;
    for (const uint32_t mark : {20, 41}) {
        chip->badCell = mark; // it cannot be cleared
        EXPECT_EQ(patch(firmware), Status::PatchVerificationFailed);
        chip->eeprom = before;
    }
    chip->badCell.reset();
    EXPECT_EQ(patch(firmware), Status::Ok);
    EXPECT_EQ(chip->eepromAt(20, 3), Bytes(3));
    EXPECT_EQ(chip->eepromAt(41, 2), Bytes(2));
}

TEST_F(PatchChipTest, AProgrammedOtpByteCanOnlyBeVoidedAndOnlyInAPatchHeader) {
    make(6);
    connect();
    const auto burn = [&](uint32_t address, uint8_t byte) {
        std::ofstream(path) << Chip::record(address, {byte});
        return device->MemoryPatch(CXHID_MEMTYPE_OTP, PatchOption::kWrite, path.c_str(), nullptr, 0, nullptr);
    };
    for (const uint32_t address : {0x11, 0x40}) {
        EXPECT_EQ(burn(address, 7), Status::Ok);
        EXPECT_EQ(burn(address, 8), Status::OtpAlreadyProgrammed);
        EXPECT_EQ(burn(address, 0xFF), address == 0x11 ? Status::Ok : Status::OtpAlreadyProgrammed);
        EXPECT_EQ(chip->otp[address], address == 0x11 ? 0xFF : 7);
    }
}

TEST_F(PatchChipTest, ConnectsOverTheBusAndLeavesNoChipClaimed) {
    SimulatedUsbBus bus;
    const auto unknown = std::make_shared<Chip>(2), tiny = std::make_shared<Chip>(6);
    unknown->identification = "OTHER";
    tiny->productId = 0xC034;
    tiny->outputLength = 5;
    bus.plug(unknown, 2);
    bus.plug(tiny, 3);

    Status status = Status::Ok;
    EXPECT_FALSE(CxAudioHidDevConnectByPnpId(unknown->vendorId, unknown->productId, &status));
    EXPECT_EQ(status, Status::SystemError);
    EXPECT_TRUE(unknown->claimed().empty());

    uint8_t byte = 0;
    EXPECT_EQ(Held<ICxAudioHidDev>(CxAudioHidDevConnectByPnpId(tiny->vendorId, tiny->productId, &status))
                  ->RegisterReadByte(0, &byte),
              Status::InvalidConfiguration);

    _HID_DEV_INFO found;
    Held<ICxAudioHidDev>(CxAudioHidDevConnect(&status))->DeviceGetInfo(&found);
    EXPECT_EQ(found.Type, CXHID_DEVTYPE_CX2198x);
    EXPECT_EQ(tiny->claimed().size(), 1u);

    std::ofstream(path) << Chip::samplePatch(6);
    EXPECT_FALSE(CxAudioHidDevConnectByPatchFile(path.c_str(), &status));
    EXPECT_EQ(status, Status::DeviceNotFound);
    EXPECT_TRUE(tiny->claimed().empty());
}

TEST_F(PatchChipTest, AFaultOfTheChipFailsTheRunAndTheNextOneSucceeds) {
    make(2);
    connect();
    chip->badCell = 0x210;
    EXPECT_EQ(patch(Chip::samplePatch(2)), Status::PatchVerificationFailed);
    chip->badCell.reset();
    chip->longestInput = 20;
    EXPECT_EQ(patch(Chip::samplePatch(2)), Status::DeviceReadError);
    chip->longestInput = 33;
    EXPECT_EQ(patch(Chip::samplePatch(2)), Status::Ok);
}

TEST_F(PatchChipTest, TheSerialNumberOutlivesAPatchOfTheSameVendorOnly) {
    makeWithSerialNumber();
    const Bytes file = layout(0x22, chip->vendorId), foreign = layout(0x33, 0x1234);
    Bytes expected = file;
    // clang-format off
    const std::pair<int, int> kept[] = {{0, 3}, {43, 1}, {56, 2}, {0x300, 22}};
    // clang-format on
    for (const auto& [first, count] : kept)
        std::copy_n(&chip->eeprom[first], count, &expected[first]);
    EXPECT_EQ(patch(fileOf(file)), Status::Ok);
    EXPECT_EQ(chip->eepromAt(0, 0x400), expected);

    EXPECT_EQ(patch(fileOf(foreign)), Status::Ok);
    EXPECT_EQ(chip->eepromAt(0, 0x400), foreign);
}

TEST_F(PatchChipTest, TheSerialNumberMovesToWhereTheNewFirmwareKeepsIt) {
    // clang-format off
    const struct { uint16_t address; uint8_t length; Status status; } templates[] = {
        {0x340,  22, Status::Ok},
        {0x340,  26, Status::Ok},
        {0x308,  22, Status::Ok},
        {0x340,  20, Status::SerialTooLong},
        {0x300,  20, Status::SerialTooLong},
        {0xFFF0, 22, Status::SerialTemplateUndefined},
    };
    // clang-format on
    for (const auto& [type, signature] : {std::pair(3, '5'), std::pair(5, '8'), std::pair(7, '9')}) {
        for (const auto& [address, length, status] : templates) {
            SCOPED_TRACE(testing::Message() << type << " " << address << " " << int{length});
            makeWithSerialNumber(type);
            std::iota(&chip->eeprom[0x302], &chip->eeprom[0x300 + 22], 'A');
            const Bytes before = chip->eeprom, serial = chip->eepromAt(0x300, 22);
            EXPECT_EQ(patch(fileOf(layout(0x22, chip->vendorId, address, length), signature)), status);
            if (status != Status::Ok) {
                EXPECT_EQ(chip->eeprom, before);
                continue;
            }
            EXPECT_EQ(chip->eepromAt(address, 22), serial);
            EXPECT_EQ(chip->eepromAt(56, 2), (Bytes{static_cast<uint8_t>(address), 3}));
            EXPECT_EQ(chip->eeprom[0x300], 0x22);
        }
    }
}

TEST_F(PatchChipTest, TheSerialNumberOutlivesACutWhileItMovesByLessThanItsLength) {
    for (size_t cut = 1, failures = 0;; cut += 3, ++failures) {
        SCOPED_TRACE(cut);
        makeWithSerialNumber();
        std::iota(&chip->eeprom[0x302], &chip->eeprom[0x300 + 22], 'A');
        const Bytes serial = chip->eepromAt(0x300, 22);
        const std::string file = fileOf(layout(0x22, chip->vendorId, 0x308));
        const size_t last = chip->reportCount + cut;
        chip->onReport = [=](size_t number, bool) {
            return number < last ? Chip::Reply::Done : Chip::Reply::Stall;
        };
        const bool isDone = patch(file) == Status::Ok;
        chip->onReport = {};
        connect();
        ASSERT_EQ(patch(file), Status::Ok);
        ASSERT_EQ(chip->eepromAt(0x308, 22), serial);
        if (!isDone) continue;
        EXPECT_GT(failures, 20u);
        return;
    }
}

TEST_F(PatchChipTest, AFirstPatchThatWasCutBeforeTheSerialNumbersTemplateIsRepeatedWhole) {
    make(5);
    connect();
    const Bytes file = layout(0x22, chip->vendorId);
    chip->badCell = 0x200;
    EXPECT_EQ(patch(fileOf(file)), Status::PatchVerificationFailed);
    chip->badCell.reset();
    EXPECT_EQ(patch(fileOf(file)), Status::Ok);
    EXPECT_EQ(chip->eepromAt(0, 0x400), file);
}

TEST_F(PatchChipTest, ASerialNumberMustFitItsTemplate) {
    makeWithSerialNumber();
    const char serial[26] = "0123456789ABCDEFGHIJ";
    EXPECT_EQ(device->EepromWriteSerialNumber(serial, 26, nullptr), Status::SerialTooLong);
    EXPECT_EQ(device->EepromWriteSerialNumber(serial, 22, nullptr), Status::SerialTooShort);
    EXPECT_EQ(device->EepromWriteSerialNumber(serial, 24, nullptr), Status::Ok);
    char found[24];
    EXPECT_EQ(device->EepromReadSerialNumber(found, sizeof found), Status::Ok);
    EXPECT_STREQ(found, serial);
    EXPECT_EQ(chip->eeprom[43], 0x11);
}

TEST_F(PatchChipTest, OddFilesAreWrittenWholeOrNotAtAll) {
    const std::string good = Chip::samplePatch(5), first = Chip::record(0x100, {1});
    // clang-format off
    const std::pair<std::string, Status> files[] = {
        {first + "S30500000000FA\r\n" + good,        Status::Ok},
        {fileOf(layout(0, 0x047F, 0xFFF0)) + good,   Status::SerialTemplateUndefined},
        {Chip::record(0xFFFFFFF0, Bytes(32)) + good, Status::PatchConflictsWithEepromSize},
        {good + "S30A000000200102030405C7\n",        Status::InvalidPatchFile},
        {good + "S304000000FB\n",                    Status::InvalidPatchFile},
        {good + "S30A0000002001",                    Status::InvalidPatchFile},
    };
    // clang-format on
    for (const auto& [file, status] : files) {
        SCOPED_TRACE(file);
        makeWithSerialNumber();
        EXPECT_EQ(patch(file), status);
        EXPECT_EQ(chip->eepromAt(0x200, 40) == Chip::sampleBytes(5), status == Status::Ok);
        EXPECT_EQ(chip->eepromWrites != 0, status == Status::Ok);
    }
}

TEST_F(PatchChipTest, AnEepromIsSavedBlankedAndRestoredAndABadRestoreStaysInvalid) {
    makeWithSerialNumber();
    const Bytes before = chip->eeprom;
    EXPECT_EQ(device->EepromContentsOperation(kSaveEeprom, path.c_str()), Status::Ok);
    EXPECT_EQ(device->EepromContentsOperation(kBlankEeprom, nullptr), Status::Ok);
    EXPECT_EQ(chip->eeprom, Bytes(before.size(), 0xFF));
    chip->badCell = 0x5000;
    EXPECT_EQ(device->EepromContentsOperation(kRestoreEeprom, path.c_str()), Status::PatchVerificationFailed);
    EXPECT_FALSE(chip->isBootable());
    chip->badCell.reset();
    EXPECT_EQ(device->EepromContentsOperation(kRestoreEeprom, path.c_str()), Status::Ok);
    EXPECT_EQ(chip->eeprom, before);
}

TEST_F(PatchChipTest, TheStorageAreaReachesNothingOutsideIt) {
    const uint8_t byte = 7;
    make(4);
    chip->eeprom[6] = 1;
    connect();
    EXPECT_EQ(device->EepromStorageWrite(1, 0xFFFFFFFF, &byte, 1, nullptr), Status::InvalidMemoryAccess);
    EXPECT_EQ(device->EepromStorageWrite(1, 1, &byte, 1, nullptr), Status::Ok);
    EXPECT_EQ(chip->eeprom[65277], byte);
    chip->eeprom[5] = chip->eeprom[6] = 0xFF;
    connect();
    EXPECT_EQ(device->EepromStorageWrite(1, 1, &byte, 1, nullptr), Status::StorageNotSupported);
}

TEST_F(PatchChipTest, AFileOfAnotherProgramLeavesExactlyItsBytes) {
    Bytes bytes(3001);
    std::ranges::generate(bytes, std::minstd_rand(22));
    const std::string binary = home.path() / "bytes";
    std::ofstream(binary).write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const std::string command = "srec_cat '" + binary + "' -binary -offset 0x200 -o '" + path +
                                "' -address-length=4 -disable=header -disable=data-count";
    ASSERT_EQ(std::system(command.c_str()), 0);

    // A file without a signature is one for type 0.
    make(0);
    connect();
    Bytes expected = chip->eeprom;
    std::ranges::copy(bytes, &expected[0x200]);
    EXPECT_EQ(device->EepromPatch(PatchOption::kWrite | PatchOption::kVerify, path.c_str(), nullptr),
              Status::Ok);
    EXPECT_EQ(chip->eeprom, expected);
}

TEST(SRecordsTest, NeighboursJoinIntoChunksUntilTheImageIsFull) {
    const std::string records[] = {Chip::record(0x100, Bytes(16)), Chip::record(0x110, Bytes(3)),
                                   Chip::record(0x200, Bytes(250))};
    std::vector<const char*> lines = {records[0].c_str(), records[1].c_str(), records[2].c_str()};
    ChunkImage image;
    ASSERT_EQ(HandleS37Records(PatchOption::kBuildChunks, {nullptr, lines.data(), 3}, &image, sizeof image),
              Status::Ok);
    const std::unique_ptr<uint8_t[]> owner(image.Buffer);
    auto* const first = reinterpret_cast<MemoryChunk*>(owner.get());
    EXPECT_EQ(first->PayloadSize, 19u);
    EXPECT_EQ(Bytes(first->payload() + 20, first->payload() + 24), (Bytes{0xDE, 0xAD, 0xBE, 0xEF}));
    EXPECT_EQ(first->Next->Address, 0x200u);

    lines.resize(1000, lines.back());
    EXPECT_EQ(
        HandleS37Records(PatchOption::kBuildChunks, {nullptr, lines.data(), 1000}, &image, sizeof image),
        Status::InvalidPatchFile);
}

TEST_F(PatchChipTest, TheLaterFamiliesTunnelToTheirI2CBus) {
    const Bytes bytes = Chip::sampleBytes(1);
    for (const int type : {1, 2, 4, 5, 6, 7}) {
        SCOPED_TRACE(type);
        make(type);
        connect();
        const auto bus = queryFacet<ICxAudioHidDevI2C>(*device);
        ASSERT_TRUE(bus);
        bus->I2CTunnelConfigure(type % 2, 0);
        ASSERT_EQ(bus->I2CTunnelWrite(Chip::kI2cSlave, 0x1234, bytes.data(), 32), Status::Ok);
        EXPECT_EQ(Bytes(&chip->i2cRegisters[0x1234], &chip->i2cRegisters[0x1254]),
                  Bytes(&bytes[0], &bytes[32]));
        Bytes read(31);
        EXPECT_EQ(bus->I2CTunnelRead(Chip::kI2cSlave, 0x1235, read.data(), 31), Status::Ok);
        EXPECT_EQ(read, Bytes(&bytes[1], &bytes[32]));
        EXPECT_EQ(bus->I2CTunnelRead(Chip::kI2cSlave + 1, 0, read.data(), 1), Status::DeviceReadError);
        EXPECT_EQ(bus->I2CTunnelWrite(Chip::kI2cSlave, 0, bytes.data(), 33), Status::InvalidBufferSize);
    }
}

} // namespace
