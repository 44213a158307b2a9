#include "tests/Plugins/Firmware/Alder/ModuleFixture.h"

#include "Base/TypeConverter.h"
#include "Protocols/UsbDfu/DfuFirmware.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <string>
#include <vector>

PluggedModule::PluggedModule() {
    m_module->keys = userKeys();
    for (const auto& [key, words] : userKeys())
        m_module->defaultKeys[key] = {0};
    m_module->defaultKeys[0x2B] = {0x1111, 0x2202}; // the key map holds only four of its bits
    m_module->dfuModeProductId = 0xFFFF;
    m_module->releaseOfImage = 0x9999;
    bus.plug(m_module);
}

long PluggedModule::count(const std::string& step) const {
    const auto held = SimulatedUsbDevice::lock();
    return std::ranges::count(m_module->steps, step);
}

SimulatedBluetoothModule::Keys userKeys() {
    // clang-format off
    return {
        {0x2A, {0x0407}},
        {0x2B, {0x1111, 0x2222}},
        {0x2C, {0xFC4D, 0x003C}},                                       // "Mü<"
        {0x2D, {' ', '&', 0x20AC, 0xD83D, 0xDE00, 0xFFFF, '\r', ' '}},  // with a surrogate pair
        {0x2E, {10, '0', '1', '2', '3', '4', '5', '6', '7', '8', '9'}}, // the length is a line feed
    };
    // clang-format on
}

std::string keyMap() {
    return R"(<Map><PStoreSettings>
        <PStoreSetting id="language" psKey="LANGUAGE"/>
        <PStoreSetting id="enableDonDoff" psKey="FEATURES" wordN="2" lowBit="4" highBit="7">
            <Option id="enabled" value="9"/><Option id="enabled" value="0x2"/><Option id="disabled" value="5"/>
        </PStoreSetting>
        <PStoreSetting id="withoutKey" psKey="NONE"/>
        <PStoreSetting id="name" psKey="NAME"/>
        <PStoreSetting id="greeting" psKey="GREETING"/>
        <PStoreSetting id="parlantaPhoneNumber" psKey="NUMBER"/>
        <PStoreSetting id="tooWide" psKey="FEATURES" wordN="1" lowBit="4" highBit="40"/>
    </PStoreSettings><PSKeys>
        <PSKey name="LANGUAGE" address="0x2A" storageFormat="word" nWords="1" foundInKeyTableInHidMode="true"/>
        <PSKey name="FEATURES" address="2b" storageFormat="bitField" nWords="2"/>
        <PSKey name="NAME" address="2c" storageFormat="littleEndianPackedString"/>
        <PSKey name="GREETING" address="2d" storageFormat="wordString"/>
        <PSKey name="NUMBER" address="2e" storageFormat="wordStringWithLength"/>
    </PSKeys></Map>)";
}

void installKeyMap(const std::string& text) {
    for (const char* const name : {"psmap_0106_0123.xml", "psmap_0106_9999.xml"}) {
        const std::filesystem::path path = recoveryFile(name);
        create_directories(path.parent_path());
        std::ofstream(path) << text;
    }
}

std::vector<std::filesystem::path> keyBackups() {
    std::vector<std::filesystem::path> files;
    for (const auto& entry : std::filesystem::directory_iterator(recoveryFile("").parent_path()))
        if (const auto& file = entry.path();
            file.filename().string().starts_with("usersettings") && file.extension() == ".xml")
            files.push_back(file);
    return files;
}

std::vector<uint8_t> moduleImage() {
    std::vector<uint8_t> image(150);
    std::iota(image.begin(), image.end(), 1);
    return image;
}

std::string moduleFirmware(uint16_t productId) {
    xj::DfuFirmware firmware;
    firmware.setData(moduleImage().data(), moduleImage().size());
    firmware.setVendorId(kCorvexVendorId);
    firmware.setProductId(productId);
    const std::string path = utf8(firmwareFile(""));
    firmware.save(path);
    return Corvex::ArchiveUtils::getFileContents(path);
}

UpdateArchive moduleArchive() {
    UpdateArchive archive = UpdateArchive::of(kModuleId, {{"usb", moduleFirmware()}});
    archive.files["map.xml"] = keyMap();
    archive.files["rules.json"].insert(1, R"("pstoremap": [{"filename": "map.xml", "version": "123"},
                                                       {"filename": "map.xml", "version": "9999"}], )");
    return archive;
}

void linkDevicePlugins() {
    std::filesystem::create_directory_symlink(std::filesystem::path(ALDER).parent_path(),
                                              utf8(Corvex::PathUtils::getDevicePluginDirectory()));
}
