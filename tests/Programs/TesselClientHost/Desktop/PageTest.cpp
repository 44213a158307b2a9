// The page in the real program, used as a person would. With PAGE_PICTURES set to a folder, the cases also
// save pictures of what they see; tools/take-pictures does that.
#include "tests/Support/CallHeadset.h"
#include "tests/Support/DesktopProgram.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/RestClient.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tools/virtual-headset/TavikDevice.h"

#include <gtest/gtest.h>

#include <json/writer.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <future>
#include <string>

namespace fs = std::filesystem;

namespace {

constexpr VirtualWq::Address kBehindTheBase = 0x20000000;
constexpr uint16_t kAnswerWhenPutOn = 0x0206;
constexpr uint16_t kAnswerWhenPutOnCommand = 0x0204;

std::string literal(const std::string& text) {
    return Json::valueToQuotedString(text.c_str());
}

std::string byId(const std::string& id) {
    return "document.getElementById(" + literal(id) + ")";
}

class Page : public testing::Test {
protected:
    void SetUp() override {
        program.start();
        ASSERT_TRUE(shows("Plug in your headset"));
        program.evaluate(R"(
            window.complaints = [];
            for (const kind of ['error', 'unhandledrejection', 'securitypolicyviolation'])
                addEventListener(kind, (event) => complaints.push(event.message ?? String(event.reason ?? kind)));)");
    }

    void TearDown() override {
        if (program.process().isRunning()) {
            EXPECT_EQ(program.evaluate("complaints"), "[]");
        }
        if (HasFailure()) ADD_FAILURE() << "The page shows:\n" << program.evaluate("document.body.innerText");
        EXPECT_EQ(program.quit(), exitCode);
    }

    [[nodiscard]] bool shows(const std::string& text) {
        return program.pageComesTo("document.body.innerText.includes(" + literal(text) + ")");
    }

    /// Waits until the control is there and enabled, and then runs the statements with it as `it`.
    void use(const std::string& id, const std::string& statements) {
        EXPECT_TRUE(program.pageComesTo("((it) => { if (!it || it.disabled) return false; " + statements +
                                        "; return true; })(" + byId(id) + ")"))
            << id;
    }
    void click(const std::string& id) { use(id, "it.click()"); }
    void choose(const std::string& id, const std::string& label) {
        use(id, "const option = [...it.options].find((each) => each.text === " + literal(label) +
                    "); if (!option) return false; option.selected = true; it.dispatchEvent(new "
                    "Event('change'))");
    }
    [[nodiscard]] bool has(const std::string& id, const std::string& condition) {
        return program.pageComesTo(byId(id) + "?." + condition);
    }

    /// Whether one update waits, by the number in the navigation.
    [[nodiscard]] bool countsOne() {
        return program.pageComesTo("document.querySelector('.count')?.innerText == 1");
    }

    void picture(const std::string& name) {
        const char* const folder = std::getenv("PAGE_PICTURES");
        if (!folder) return;
        program.photographPage(fs::path(folder) / (name + "-dark.png"), true);
        program.photographPage(fs::path(folder) / (name + ".png"), false);
    }

    static VirtualDevice::Description headsetNamed(const std::string& name) {
        VirtualDevice::Description description = VirtualDevice::standard();
        description.product = name;
        return description;
    }

    static void plugWithSettings(VirtualDevice& headset) {
        headset.setFeature({3, 0xE5});
        headset.setFeature({4, 0xAA, 0x02});
        headset.plug();
    }

    /// Offers an update whose archive has the key map of a Bluetooth module.
    void offerKeyMapFor(int productId) {
        UpdateArchive update = UpdateArchive::of(productId, {{"usb", "image"}});
        update.files["keys.xml"] = "<Map/>"; // No key is looked up in the module, which nobody plays here.
        update.files["rules.json"].insert(1,
                                          R"("pstoremap": [{"filename": "keys.xml", "version": "100"}], )");
        program.evaluate("fetch('/tesselapi/updates/local', {method: 'POST', body: 'id=1&path=" +
                         update.write() + "'}).then((answer) => answer.text())");
    }

    void offerSampleArchiveTo(TavikDevice& device) {
        device.plug();
        EXPECT_TRUE(shows("Firmware"));
        chooseSampleArchive();
    }

    /// Picks the sample archive in the program's file dialog.
    void chooseSampleArchive() {
        click("show-updates");
        const std::string archive = program.home() / "sample archive.zip";
        const fs::path maker = fs::path(__FILE__).parent_path() / "../../../../tools/make-sample-archive";
        program.startBeside({"/usr/bin/python3", maker, archive})->wait();
        program.evaluate("fetch('/engineapi/copyToClipboard', {method: 'POST', body: JSON.stringify({data: " +
                         literal(archive) + "})})");
        click("chooseArchive");
        const std::string dialog = "^Choose a firmware archive$";
        EXPECT_TRUE(patiently([&] { return program.hasWindow(dialog); }));
        program.press(dialog, "ctrl+v");
        program.press(dialog, "Return");
    }

    [[nodiscard]] bool opensAndQuits(Platform::ChildProcess& copy) {
        const bool hasOpened = patiently([&] { return program.hasWindow("^Corvex Atrium$"); });
        kill(copy.pid(), SIGTERM);
        return hasOpened && patiently([&] { return !copy.isRunning(); });
    }

    DesktopProgram program{TESSEL_CLIENT_HOST};
    int exitCode = 0;
};

/// A screen of 1280 by 800 pixels with a scale of 200 %.
struct PageOnASmallScreen : Page {
    PageOnASmallScreen() {
        setenv("QT_SCALE_FACTOR", "2", true);
        program.startDisplay("1280x800");
    }
};

TEST_F(PageOnASmallScreen, FitsAndNeverScrollsSideways) {
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    EXPECT_TRUE(program.pageComesTo("innerWidth === 540 && innerHeight === 300"));
    const std::pair<const char*, const char*> views[] = {
        {"headsets", "Connected through Virtual base"},
        {"settings", "Restore defaults"},
        {"softphones", "Default softphone"},
        {"preferences", "Call control"},
        {"updates", "No updates are waiting"},
        {"support", "Recent logs"},
    };
    for (const auto& [view, text] : views) {
        click(std::string("show-") + view);
        EXPECT_TRUE(shows(text));
        EXPECT_EQ(
            program.evaluate("((main) => main.scrollWidth - main.clientWidth)(" + byId("content") + ")"), "0")
            << view;
    }
}

/// An administrator has named a network share, so the page tells when it was read.
struct PageOfAGerman : Page {
    PageOfAGerman() {
        setenv("LANG", "de_DE.UTF-8", true);
        std::ofstream(program.contents() / "Frameworks/Tesselkit.framework/Resources/Tessel.config")
            << R"({"clientMode": "XQ", "networkShare": "/tmp"})";
    }
};

TEST_F(PageOfAGerman, TellsTheTimeInTheUsersWay) {
    click("show-support");
    EXPECT_TRUE(program.pageComesTo(R"(/\d, \d\d:\d\d$/m.test(document.body.innerText))"));
}

TEST_F(Page, TakesTheKeyMapOfABluetoothModuleFromAnOfferedUpdate) {
    VirtualDevice::Description description = headsetNamed("Headset with a module");
    description.productId = 0x0113;
    VirtualDevice headset(description);
    headset.plug();
    EXPECT_TRUE(shows("Firmware"));
    click("show-settings");
    click("readModule");
    EXPECT_TRUE(shows("They can be read once an update of this device has been installed."));

    offerKeyMapFor(description.productId);
    click("readModule");
    const fs::path keyMap = program.logsFolder().parent_path() / "FWUpgrade/psmap_0113_0100.xml";
    EXPECT_TRUE(patiently([&] { return fs::exists(keyMap); }));
    click("show-updates");
    EXPECT_TRUE(shows("Headset with a module")) << "the update itself is still offered";
}

/// Reading the settings of its module restarts a headset.
TEST_F(Page, LeavesABluetoothModuleAloneWhenTheUserHasPickedAnotherDevice) {
    VirtualDevice::Description description = headsetNamed("Headset with a module");
    description.productId = 0x0113;
    VirtualDevice headset(description), other(headsetNamed("Other headset"));
    headset.plug();
    other.plug();
    EXPECT_TRUE(shows("Other headset"));
    offerKeyMapFor(description.productId);
    click("show-settings");
    choose("device", "Headset with a module");
    // The other one is picked as soon as the download has begun.
    program.evaluate(R"(
        window.asked = [];
        const ask = window.fetch;
        window.fetch = async (url, options) => {
            const command = url.split('/').pop();
            asked.push(command);
            const answer = await ask(url, options);
            if (command !== 'downloadarchive') return answer;
            const picker = document.getElementById('device');
            picker.value = [...picker.options].find(({ text }) => text === 'Other headset').value;
            picker.dispatchEvent(new Event('change'));
            return answer;
        };)");
    click("readModule");
    EXPECT_TRUE(program.pageComesTo("asked.includes('dismiss') && "
                                    "asked.lastIndexOf('getallsettings') > asked.indexOf('dismiss')"));
    EXPECT_EQ(program.evaluate("asked.filter((command) => command === 'readmodulesettings').length"), "1");
}

TEST_F(Page, ShowsDevicesAsTheyComeAndGo) {
    picture("headsets-none");
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    EXPECT_TRUE(shows("Connected through Virtual base"));
    EXPECT_TRUE(shows("Used for calls"));
    base.type("battery 3");
    EXPECT_TRUE(program.pageComesTo("!!document.querySelector('.child .battery')"));
    VirtualWqDevice corded(VirtualWq::Model::corded(), 0x0C17);
    corded.plug();
    EXPECT_TRUE(program.pageComesTo(
        "[...document.querySelectorAll('dt')].filter((term) => term.innerText === 'Firmware').length === 3"));
    picture("headsets");
    corded.unplug();

    const std::string name = "<img src=x onerror=alert(1)> Écouteur";
    VirtualDevice headset(headsetNamed(name));
    headset.plug();
    EXPECT_TRUE(shows(name));
    EXPECT_EQ(program.evaluate("document.images.length"), "0");
    VirtualDevice::Description description = headsetNamed(name);
    description.locationId += 0x100;
    VirtualDevice twin(description);
    twin.plug();
    EXPECT_TRUE(shows(name + " (1)") && shows(name + " (2)")) << "as in the selector of the settings";

    base.unplug();
    headset.unplug();
    twin.unplug();
    EXPECT_TRUE(shows("Plug in your headset"));
}

TEST_F(Page, AHealthyRunLeavesNoErrorInTheLogs) {
    CallHeadset headset(0x0C10);
    headset.plug();
    ASSERT_TRUE(patiently([&] { return headset.has(CallHeadset::SignedOn); }));

    const RestClient softphone;
    const RestClient::Parameters me = {{"name", "me"}};
    ASSERT_TRUE(patiently([&] { return softphone.result("SessionManager/Register", me) == "true"; }));
    const RestClient::Parameters call = {{"name", "me"}, {"callID", R"({"Id":"7"})"}};
    RestClient::Parameters incoming = call;
    incoming.insert(incoming.end(),
                    {{"contact", R"({"Name":"Ann"})"}, {"route", "ToHeadset"}, {"tones", "Unknown"}});
    EXPECT_EQ(softphone.result("CallServices/IncomingCall", incoming), "true");
    ASSERT_TRUE(patiently([&] { return headset.has(CallHeadset::Ring); }));
    headset.talk();
    EXPECT_TRUE(patiently([&] { return headset.has(CallHeadset::InCall); }));
    EXPECT_EQ(softphone.result("CallServices/TerminateCall", call), "true");
    EXPECT_TRUE(patiently([&] { return !headset.has(CallHeadset::InCall); }));
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    EXPECT_TRUE(shows("Connected through Virtual base"));
    EXPECT_EQ(program.quit(), 0);

    for (const fs::path& file : fs::directory_iterator(program.logsFolder())) {
        std::ifstream log(file);
        for (std::string line; std::getline(log, line);)
            EXPECT_FALSE(line.find(" ERROR ") != line.npos || line.find(" FATAL ") != line.npos) << line;
    }
}

TEST_F(Page, ChangesASettingAndFollowsTheDevice) {
    click("show-settings");
    picture("settings-none");
    VirtualWqDevice plain(VirtualWq::Model::bare({}));
    plain.plug();
    EXPECT_TRUE(shows("There is nothing to set on this device."));
    picture("settings-absent");
    plain.unplug();
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    choose("device", "Virtual wireless headset");
    click("setting-autoAnswerOnDon");
    EXPECT_TRUE(
        patiently([&] { return base.wq().value(kAnswerWhenPutOn, kBehindTheBase) == VirtualWq::Bytes{1}; }));
    picture("settings");

    base.wq().setValue(kAnswerWhenPutOn, {0}, kBehindTheBase);
    base.wq().sendEvent(kAnswerWhenPutOnCommand, {0}, kBehindTheBase);
    EXPECT_TRUE(has("setting-autoAnswerOnDon", "checked === false"));

    EXPECT_EQ(program.evaluate(byId("setting-muteAlertMode")), "null") << "it is the same as the mute alert";
    choose("setting-muteAlert", "Off");
    EXPECT_TRUE(has("setting-muteReminderFrequency", "disabled"));

    click("setting-wearingStateSensorEnabled");
    EXPECT_TRUE(has("setting-autoAnswerOnDon", "disabled")) << "its parent is off";
    click("restoreAsk");
    picture("restore");
    click("confirm");
    EXPECT_TRUE(shows("The defaults are restored."));
    EXPECT_TRUE(has("setting-autoAnswerOnDon", "disabled === false"));

    base.wq().addFault({.effect = VirtualWq::Fault::Silent, .id = kAnswerWhenPutOnCommand});
    base.forget();
    click("setting-autoAnswerOnDon");
    EXPECT_TRUE(patiently([&] { return !base.requests().empty(); }));
    base.unplug();
    EXPECT_TRUE(shows("Plug in your headset"));
}

TEST_F(Page, OpeningTheSettingsShowsWhatWasChangedOnTheDevice) {
    VirtualDevice headset(headsetNamed("Virtual headset"));
    plugWithSettings(headset);
    click("show-settings");
    EXPECT_TRUE(has("setting-ringToneVoip", "value === 'sound2'"));
    EXPECT_TRUE(program.pageComesTo("!document.querySelector('main [role=status]')"))
        << "it is still reading";
    headset.setFeature({3, 0xE9});
    click("show-headsets");
    click("show-settings");
    EXPECT_TRUE(has("setting-ringToneVoip", "value === 'sound3'"));
}

TEST_F(Page, TheSettingsStayThoseOfTheChosenDevice) {
    VirtualWqDevice corded(VirtualWq::Model::corded(), 0x0C17);
    corded.plug();
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    click("show-settings");
    const auto staysChosen = [&](const std::string& name, const std::function<void()>& leave,
                                 const std::function<void()>& comeBack) {
        const std::string isChosen = "selectedOptions[0].text === " + literal(name);
        choose("device", name);
        EXPECT_TRUE(has("setting-autoAnswerOnDon", "type === 'checkbox'"));
        leave();
        EXPECT_TRUE(shows("This device is not connected")) << name;
        EXPECT_TRUE(has("device", isChosen));
        comeBack();
        EXPECT_TRUE(has("setting-autoAnswerOnDon", "type === 'checkbox'")) << name;
        EXPECT_TRUE(has("device", isChosen));
    };
    staysChosen(
        "Virtual corded headset", [&] { corded.unplug(); }, [&] { corded.plug(); });
    staysChosen(
        "Virtual wireless headset", [&] { base.type("headset off"); }, [&] { base.type("headset on"); });
}

TEST_F(Page, AHalfTypedNumberStaysAndAWrongOneGoes) {
    VirtualWqDevice headset(VirtualWq::Model::corded(), 0x0C17);
    headset.plug();
    click("show-settings");
    const std::string number = "setting-muteReminderFrequency";
    EXPECT_TRUE(has(number, "value === '900'"));
    use(number, "it.focus(); it.value = '12'");
    headset.wq().setValue(kAnswerWhenPutOn, {1});
    headset.wq().sendEvent(kAnswerWhenPutOnCommand, {1});
    EXPECT_TRUE(program.pageComesTo("fetch('/tesselapi/devices/list').then((answer) => answer.json())"
                                    ".then(({devices}) => fetch('/tesselapi/devices/getallsettings?path=' + "
                                    "encodeURIComponent(devices[0].path))).then((answer) => answer.json())"
                                    ".then(({settings}) => settings.find(({name}) => name === "
                                    "'autoAnswerOnDon').value)"));
    EXPECT_EQ(program.evaluate("new Promise((done) => setTimeout(() => done(document.activeElement.value), "
                               "1000))"),
              "12");
    use(number, "it.value = '1.5'; it.dispatchEvent(new Event('change'))");
    EXPECT_TRUE(has(number, "value === '900'"));
    use(number, "it.blur(); it.dispatchEvent(new Event('blur'))"); // A window without the focus fires none.
    EXPECT_TRUE(has("setting-autoAnswerOnDon", "checked"));
}

TEST_F(Page, ALockedSettingStaysAndARefusedOneFallsBack) {
    const fs::path folder = program.logsFolder().parent_path();
    std::ofstream(folder / "deviceABC.config") << R"({"0": 1})"; // the volume of the computer's ring tone
    VirtualDevice headset(headsetNamed("Virtual headset"));
    plugWithSettings(headset);
    click("show-settings");
    EXPECT_TRUE(has("setting-ringToneVolumeVoip", "disabled"));
    EXPECT_TRUE(shows("Locked"));

    choose("setting-ringToneVoip", "Tone 3");
    EXPECT_TRUE(headset.waitForFeature({3, 0xE9}));
    headset.answerWith(HidSocketDevice::SetFeature, HidSocketDevice::Failed);
    choose("setting-ringToneVoip", "Tone 1");
    EXPECT_TRUE(shows("The device did not take “Computer ring tone”."));
    EXPECT_TRUE(has("setting-ringToneVoip", "value === 'sound3'"));
    picture("settings-refused");
}

TEST_F(Page, AThemeThatAnAdministratorHasChosenCanBeDownloaded) {
    EXPECT_EQ(program.quit(), 0);
    const std::string offered = program.home() / "rain";
    std::ofstream(offered) << "waves";
    const fs::path themes = program.logsFolder().parent_path() / "Tesselkit/Soundscape";
    fs::create_directories(themes);
    std::ofstream(themes / "soundscaping.config")
        << R"({"themes": [{"fileName": "Rain.wav", "url": )" << literal(offered) << "}]}";
    std::ofstream(program.contents() / "Frameworks/Tesselkit.framework/Resources/Tessel.config")
        << R"({"preferences": [{"enableSoundscaping": true, "locked": true},
                               {"defaultSoundscapeTheme": "Rain.wav", "locked": true}]})";
    SetUp();
    click("show-preferences");
    click("download");
    EXPECT_TRUE(patiently([&] { return fs::exists(themes / "Rain.wav"); }));
}

TEST_F(Page, ShowsAFixedLanguageByNameAndTheReminderIntervalOnce) {
    VirtualDevice::Description description = headsetNamed("Headset with a voice");
    description.productId = 0x011A; // it tells its language, but not which others it has
    description.descriptor = DescriptorBuilder(0xFFA0, 3)
                                 .buttons(DescriptorBuilder::Input, 1, {0xB7})
                                 .buttons(DescriptorBuilder::Output, 2, {0x8D, 0x8F})
                                 .value(DescriptorBuilder::Feature, 4, 0x45, 16)
                                 .value(DescriptorBuilder::Feature, 5, 0x27, 8)
                                 .build();
    VirtualDevice headset(description);
    headset.setFeature({4, 0x07, 0x04});
    headset.setFeature({5, 3});
    headset.plug();
    click("show-settings");
    EXPECT_TRUE(has("setting-language", "selectedOptions[0].text === 'German'"));
    EXPECT_TRUE(has("setting-muteReminderFrequency2", "value === '3'"));
    EXPECT_EQ(program.evaluate("[...document.querySelectorAll('.label')]"
                               ".filter(({innerText}) => innerText === 'Reminder interval').length"),
              "1");

    program.evaluate(R"(
        const view = document.querySelector('settings-view'), read = view.read.bind(view);
        const language = {name: 'language', type: 'int', value: 1036, locked: true}; // as a Bluetooth module's
        view.read = async () => ({...await read(), module: {state: 'ready', settings: [language]}});
        view.redraw();)");
    EXPECT_TRUE(has("module-language", "selectedOptions[0].text === 'French'"));
}

TEST_F(Page, InstallsAnArchiveAndRecoversAnInterruptedUpdate) {
    TavikDevice device(onTheVirtualBus(0xAD03), std::chrono::milliseconds(5));
    chooseSampleArchive();
    EXPECT_TRUE(shows("It is for a device that is not plugged in, with the product id AD03."));
    picture("updates-device-away");
    device.plug();
    EXPECT_TRUE(shows("Version 100 → 200"));
    EXPECT_TRUE(shows("Corvex Updatable Headset")) << "not the name of the file";
    EXPECT_EQ(program.evaluate("document.querySelector('p.caution')"), "null");
    picture("updates");

    device.dropOutAt(device.reports().size() + 100);
    click("install--10001");
    EXPECT_TRUE(shows("Plug Corvex Updatable Headset in again"));
    picture("update-replug");
    click("cancelUpdate");
    EXPECT_TRUE(shows("You have cancelled it."));
    EXPECT_TRUE(countsOne());
    picture("update-failed");

    device.plug();
    std::promise<void> seen;
    device.atReport(device.reports().size() + 300,
                    [goOn = seen.get_future().share()] { goOn.wait_for(std::chrono::seconds(3)); });
    click("close");
    EXPECT_TRUE(shows("Its update was cut off."));
    EXPECT_TRUE(countsOne());
    picture("update-interrupted");
    for (const std::string view : {"settings", "headsets"}) {
        click("show-" + view);
        EXPECT_TRUE(shows("waits for its firmware"));
        picture(view + "-interrupted");
    }
    click("showRecovery");
    click("recover");
    // The device can be held for only a moment, so a slow page may see nothing but the end.
    EXPECT_TRUE(program.pageComesTo("document.querySelector('progress')?.value > 40 || "
                                    "document.body.innerText.includes('is up to date')"));
    picture("update-running");
    seen.set_value();
    EXPECT_TRUE(shows("is up to date"));
    EXPECT_EQ(device.mode(), UpdatableDevice::Mode::Firmware);
    picture("update-done");

    click("close");
    EXPECT_TRUE(shows("No updates are waiting"));
    click("show-headsets");
    EXPECT_TRUE(shows("200"));
}

TEST_F(Page, ASecondTryFindsTheDeviceInItsLoader) {
    TavikDevice device(onTheVirtualBus(0xAD03), std::chrono::milliseconds(0));
    offerSampleArchiveTo(device);
    device.dropOutAt(device.reports().size() + 100);
    click("install--10001");
    click("cancelUpdate");
    EXPECT_TRUE(shows("failed"));

    device.plug();
    EXPECT_TRUE(program.pageComesTo("fetch('/tesselapi/updates/list').then((answer) => "
                                    "answer.json()).then((list) => list.interrupted.length > 0)"));
    click("tryAgain");
    EXPECT_TRUE(shows("is up to date"));
    EXPECT_EQ(device.mode(), UpdatableDevice::Mode::Firmware);
}

TEST_F(Page, AnUpdateGoesOnWhenTheDeviceIsPluggedInAgain) {
    TavikDevice device(onTheVirtualBus(0xAD03), std::chrono::milliseconds(0));
    offerSampleArchiveTo(device);
    device.dropOutAt(device.reports().size() + 100);
    program.startTray();
    program.evaluate("close()");
    EXPECT_TRUE(program.pageComesTo("document.hidden"));
    click("install--10001");
    EXPECT_TRUE(program.pageComesTo("!document.hidden")) << "nobody sees the question";
    EXPECT_TRUE(shows("Plug Corvex Updatable Headset in again"));
    device.plug();
    click("replugged");
    EXPECT_TRUE(shows("is up to date"));
    EXPECT_EQ(device.mode(), UpdatableDevice::Mode::Firmware);
}

TEST_F(Page, AnUpdateThatWaitsForTheEndOfACallCanBeCancelled) {
    TavikDevice device(onTheVirtualBus(0xAD03), std::chrono::milliseconds(0));
    offerSampleArchiveTo(device);
    const RestClient softphone;
    ASSERT_TRUE(patiently([&] {
        return softphone.result("SessionManager/Register", {{"name", "me"}}) == "true";
    }));
    EXPECT_EQ(softphone.result("CallServices/OutgoingCall", {{"name", "me"},
                                                             {"callID", R"({"Id":"7"})"},
                                                             {"contact", R"({"Name":"Ann"})"},
                                                             {"route", "ToHeadset"}}),
              "true");
    click("install--10001");
    EXPECT_TRUE(shows("The update starts when your call has ended."));
    click("cancelUpdate");
    EXPECT_TRUE(shows("Version 100 → 200")) << "it is offered again";
    EXPECT_TRUE(device.image().empty());
}

TEST_F(Page, TheRequestToPlugInAgainDoesNotHoldOffASignal) {
    TavikDevice device(onTheVirtualBus(0xAD03), std::chrono::milliseconds(0));
    offerSampleArchiveTo(device);
    device.dropOutAt(device.reports().size() + 100);
    click("install--10001");
    EXPECT_TRUE(shows("Plug Corvex Updatable Headset in again"));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Page, NothingEndsTheProgramInTheMiddleOfAnUpdate) {
    TavikDevice device(onTheVirtualBus(0xAD03), std::chrono::milliseconds(20));
    offerSampleArchiveTo(device);
    click("install--10001");
    EXPECT_TRUE(program.pageComesTo("document.querySelector('progress')?.value > 0"));
    EXPECT_TRUE(shows("Do not unplug"));

    click("show-support");
    EXPECT_TRUE(has("quit", "disabled"));
    program.evaluate("fetch('/engineapi/shutdown')");
    EXPECT_TRUE(program.press("^Corvex Atrium$", "ctrl+q"));
    click("show-updates");
    EXPECT_TRUE(program.pageComesTo("document.querySelector('progress')?.value > 30"));
    EXPECT_EQ(program.evaluate("complaints"), "[]");

    kill(program.process().pid(), SIGTERM);
    const auto next = program.startBeside({program.file()});
    EXPECT_TRUE(program.pageComesTo("document.querySelector('progress')?.value > 60"));
    EXPECT_TRUE(patiently([&] { return !program.process().isRunning(); })) << "the signal is not forgotten";
    EXPECT_TRUE(opensAndQuits(*next)) << "it has waited";
    EXPECT_EQ(device.mode(), UpdatableDevice::Mode::Firmware);
    EXPECT_EQ(device.image().size(), 16000u);
}

TEST_F(Page, LoggingOutDoesNotCutAnUpdateOff) {
    TavikDevice device(onTheVirtualBus(0xAD03), std::chrono::milliseconds(20));
    offerSampleArchiveTo(device);
    click("install--10001");
    EXPECT_TRUE(program.pageComesTo("document.querySelector('progress')?.value > 0"));
    program.endDisplay();
    program.startDisplay();
    const auto next = program.startBeside({program.file()});
    EXPECT_TRUE(patiently([&] { return !program.process().isRunning(); }));
    EXPECT_TRUE(opensAndQuits(*next)) << "it has waited";
    EXPECT_EQ(device.mode(), UpdatableDevice::Mode::Firmware);
    EXPECT_EQ(device.image().size(), 16000u);
    exitCode = 1; // Qt chooses it.
}

TEST_F(Page, AClosedWindowAsksNothing) {
    program.startTray();
    click("show-updates");
    program.evaluate(R"(
        window.requests = 0;
        const ask = fetch;
        window.fetch = (...what) => (++requests, ask(...what));)");
    EXPECT_TRUE(program.pageComesTo("requests > 5"));
    program.evaluate("close()");
    EXPECT_TRUE(program.pageComesTo("document.hidden"));
    EXPECT_EQ(program.evaluate(R"((async () => {
        const wait = (time) => new Promise((resolve) => setTimeout(resolve, time));
        await wait(500);
        requests = 0;
        await wait(2500);
        return requests;
    })())"),
              "0");
}

TEST_F(Page, ListsMoreDevicesThanOneAnswerHolds) {
    std::deque<VirtualDevice> headsets;
    for (int number = 0; number < 30; ++number) {
        VirtualDevice::Description description = headsetNamed(std::string(120, '"'));
        description.serialNumber = std::string(60, '"') + std::to_string(number);
        description.locationId += 0x100 * number;
        headsets.emplace_back(description).plug();
    }
    EXPECT_TRUE(program.pageComesTo("document.querySelectorAll('article').length === 30"));
    EXPECT_TRUE(program.pageComesTo("fetch('/tesselapi/devices/list').then((answer) => answer.json())"
                                    ".then((list) => list.devices.length < list.count)"));
    click("show-settings");
    EXPECT_TRUE(has("device", "options.length === 30"));
    EXPECT_EQ(program.evaluate(
                  "new Set([...document.getElementById('device').options].map(({text}) => text)).size"),
              "30");
}

TEST_F(Page, TheOtherViewsAnswerBesideASilentDevice) {
    VirtualWqDevice silent;
    silent.wq().addFault({.effect = VirtualWq::Fault::Hold});
    silent.plug();
    click("show-settings");
    EXPECT_TRUE(shows("Reading the settings"));
    picture("settings-reading");

    click("show-softphones");
    choose("default-softphone", "Avaya Equinox");
    EXPECT_TRUE(has("default-softphone", "value === '3600'"));
    EXPECT_TRUE(has("default-softphone", "textContent.includes('None') === false")) << "it cannot be set";
    click("plugin-4500");
    EXPECT_TRUE(has("plugin-4500", "parentElement.innerText.includes('Off')"));
    picture("softphones");
    program.evaluate("fetch('/tesselapi/plugins/unload?id=3600')");
    EXPECT_TRUE(has("plugin-3600", "parentElement.innerText.includes('Not available')"));
    program.evaluate("fetch('/tesselapi/plugins/load?id=3600')");
    EXPECT_TRUE(has("plugin-3600", "parentElement.innerText.includes('Not running')"));

    click("show-preferences");
    EXPECT_TRUE(has("preference-playGreetingFile", "disabled"));
    click("preference-playGreeting");
    EXPECT_TRUE(has("preference-playGreetingFile", "disabled === false"));
    picture("preferences");
    program.evaluate("fetch('/tesselapi/configuration/setpreference?name=enableSoundscaping&value=true')");
    EXPECT_TRUE(has("preference-activateSoundscaping", "disabled === false"));
    click("preference-callControl");
    EXPECT_TRUE(shows("It plays only while call control is on."));
    EXPECT_TRUE(has("preference-activateSoundscaping", "disabled"));

    program.evaluate("EngineAPI.fireCommand('showUpdatepage')");
    EXPECT_TRUE(shows("No updates are waiting"));
    picture("updates-none");
    program.evaluate(R"(
        const view = document.querySelector('updates-view');
        view.read = async () => ({run: {state: 'done', updateType: 'utSoftware', productName: 'Corvex Atrium'}});
        view.redraw();)");
    EXPECT_TRUE(shows("The installer of Corvex Atrium has been started"));
    picture("update-installer");
    program.evaluate("EngineAPI.fireCommand('showAboutAtrium')");
    EXPECT_TRUE(shows("3.25."));
    picture("support");
    silent.wq().clearFaults();
    silent.wq().release();
}

} // namespace
