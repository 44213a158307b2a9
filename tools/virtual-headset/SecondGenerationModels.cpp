#include "tools/virtual-headset/SecondGenerationModels.h"

#include "tools/virtual-headset/SecondGenerationUsages.h"
#include "tools/virtual-headset/WqIds.h"

#include <map>
#include <vector>

namespace VirtualWq {

namespace {

using namespace Usage;

/// Which nodes have a setting.
enum Owner : uint8_t { C = 1 /* corded */, B = 2 /* base */, H = 4 /* its headset */, D = 8 /* display */ };

struct Row {
    uint16_t id;
    uint16_t command;
    int owners;
    int traits;
    const char* value;
    const char* name;
};

constexpr int kTold = Setting::Announced;
constexpr int kLines = Setting::Announced | Setting::PerLine;
constexpr int kEcho = Setting::Echoed;

// clang-format off
constexpr Row kSettings[] = {
    {0x0206, 0x0204, C | H,     kTold,  "00",             "answering when put on"},
    {0x020A, 0x0208, C | H,     kTold,  "01",             "pausing of music"},
    {0x020E, 0x020C, H,         kTold,  "01",             "moving of a mobile call"},
    {0x0212, 0x0210, H,         kTold,  "00",             "call button lock"},
    {0x0214, 0x0216, C | H,     kTold,  "01",             "wearing sensor"},
    {0x021A, 0x0218, C | H,     kTold,  "00",             "muting when taken off"},
    {0x0402, 0x0400, B,         kTold,  "02",             "mute tone volume"},
    {0x0403, 0x0403, C | H | D, kTold,  "01",             "volume tone"},
    {0x0406, 0x0404, C | H | D, kTold,  "01",             "ring during a call"},
    {0x0407, 0x0407, H,         kTold,  "01",             "prompt at the end of mute"},
    {0x0408, 0x0408, C | H,     kTold,  "00",             "audio channel tone"},
    {0x0409, 0x0409, C | H,     kTold,  "01",             "online indicator"},
    {0x040A, 0x040A, C | H,     kTold,  "01 00",          "mute alert"},
    {0x040B, 0x040B, C | H | D, kTold,  "00",             "mute tone"},
    {0x0410, 0x0410, C | H,     kTold,  "01",             "sidetone"},
    {0x0411, 0x0411, C | D,     kTold,  "01",             "notification tones"},
    {0x041B, 0x041B, H | D,     0,      "01",             "battery prompt"},
    {0x0804, 0x0804, H,         kTold,  "FF",             "caller announcement"},
    {0x0A0E, 0x0A0C, H,         kTold,  "01",             "stereo streaming"},
    {0x0A22, 0x0A20, C | H,     kTold,  "03 84",          "mute reminder time"},
    {0x0A30, 0x0A2E, H,         kTold,  "01",             "answering prompt"},
    {0x0A34, 0x0A32, B,         kTold,  "01",             "dial tone"},
    {0x0E1A, 0x0E1A, C | H | D, kTold,  "04 09",          "language"},
    {0x0F01, 0x0F01, C,         0,      "00",             "reporting of acoustic incidents"},
    {0x0F02, 0x0F02, B,         kLines, "00 03 00 01 02", "ring tone"},
    {0x0F04, 0x0F04, B,         kLines, "00 03 01 02 01", "audio bandwidth"},
    {0x0F06, 0x0F06, B,         kLines, "00 03 02 02 02", "ring volume"},
    {0x0F08, 0x0F08, B,         kTold,  "01",             "default line"},
    {0x0F0A, 0x0F0A, C | B,     kTold,  "01",             "anti-startle"},
    {0x0F0C, 0x0F0C, C | B,     kTold,  "00",             "G616 limit"},
    {0x0F0E, 0x0F0E, C | B,     kTold,  "00",             "daily noise limit"},
    {0x0F10, 0x0F10, C | B,     kTold,  "04",             "hours on the phone"},
    {0x0F16, 0x0F16, C | D,     0,      "01",             "computer ring tone"},
    {0x0F19, 0x0F19, C | D,     0,      "02",             "computer audio bandwidth"},
    {0x0F1C, 0x0F1C, B,         kEcho,  "00",             "audio sensing"},
    {0x0F1E, 0x0F1E, B,         kEcho,  "01",             "answering when undocked"},
    {0x0F1F, 0x0F1F, C | D,     0,      "02",             "computer ring volume"},
    {0x0F26, 0x0F26, B,         kEcho,  "01",             "subscription over the air"},
    {0x0F28, 0x0F28, B,         kEcho,  "02",             "system tone volume"},
    {0x0F2A, 0x0F2A, B,         kEcho,  "02",             "radio range"},
    {0x0F45, 0x0F45, C | D,     0,      "01",             "equalizer"},
};
// clang-format on

// clang-format off
/// A setting for all three lines is locked line by line.
const std::map<uint16_t, std::vector<uint16_t>> kLocksOfLines = {
    {0x0F02, {0x0F15, 0x0F16, 0x0F17}},
    {0x0F04, {0x0F18, 0x0F19, 0x0F1B}},
    {0x0F06, {0x0F1D, 0x0F1F, 0x0F21}},
};
// clang-format on

constexpr uint8_t kBluetooth = 3; // the technology of a port

struct Identity {
    const char* name;
    const char* product;
    uint16_t productId;
    uint16_t firmware;
    const char* serialNumber;
    const char* guid; ///< 16 characters
};

Node nodeOf(Owner owner, const Identity& identity) {
    Node node;
    node.name = identity.name;
    node.commands = {Id::kRestoreDefaults};
    // clang-format off
    node.settings = {
        {0x0A00, text(identity.product)},
        {0x0A01, byteArray(identity.serialNumber)},
        {0x0A02, u16(identity.productId)},
        {0x0A03, byteArray("2417")},                                      // the build code
        {0x0A04, join({u16(1), u16(identity.firmware)})},
        {0x0A11, u16(identity.productId)},                                // the model
        {0x0A18, text(identity.product)},
        {0x0A1D, join({u16(1), u16(0), u16(identity.firmware), u16(2)})}, // the set id
        {0x0A1E, byteArray(identity.guid)},
        {0x0A23, join({u16(0x12), u16(0)})},                              // the boot loader's version
        {0x0A36, text("Corvex")},
        {0x0F00, byteArray(owner == B ? Bytes{0, 1, 2} : Bytes{1})},      // its lines
    };
    // clang-format on
    std::vector<uint16_t> lockable;
    for (const Row& row : kSettings) {
        if (!(row.owners & owner)) continue;
        node.settings.push_back({row.id, fromHex(row.value), row.command, row.name, row.traits});
        lockable.push_back(row.command);
        if (const auto lines = kLocksOfLines.find(row.id); lines != kLocksOfLines.end())
            lockable.insert(lockable.end(), lines->second.begin(), lines->second.end());
    }
    node.settings.push_back({Id::kLockable, wordArray(lockable)});
    node.settings.push_back({Id::kLocks, wordArray({}), Id::kLocks, "locks"});
    if (owner != B) node.settings.push_back({0x0E1B, wordArray({0x0409, 0x0407, 0x040C})}); // its languages
    return node;
}

void addWearingSensor(Node& node) {
    node.settings.push_back({Id::kWorn, {0}});
    node.events.push_back(Id::kWornChanged);
}

void addBattery(Node& node) {
    node.settings.push_back({Id::kBattery, fromHex("04 05 00 01 E0 01")});
    node.events.push_back(Id::kBatteryChanged);
}

void addPort(Node& node, Address child) {
    node.settings.push_back({Id::kConnections, {}});
    node.settings.push_back({0x0C04, join({byteArray(Bytes{portOf(child)}), byteArray(Bytes{kBluetooth})})});
    node.events.insert(node.events.end(), {Id::kConnected, Id::kDisconnected});
}

Node wirelessHeadset() {
    Node node =
        nodeOf(H, {"the headset", "Virtual wireless headset", 0x0C19, 214, "VH2-00417", "VIRTUALHEADSET02"});
    addWearingSensor(node);
    addBattery(node);
    addPort(node, kPhoneAddress);
    node.settings.push_back({0x0806, Bytes(11), 0x0800, "reporting of its distance"});
    node.settings.push_back({Id::kSignalStrength, {2, 60, 1}});
    node.settings.push_back({Id::kCallStatus, u16(0)});
    node.events.insert(node.events.end(), {Id::kProximity, Id::kCallStatus});
    return node;
}

Node mobilePhone() {
    Node node;
    node.name = "the phone";
    node.settings.push_back({0x0A00, text("Virtual phone")});
    node.commands = {Id::kAnswerCall, Id::kEndCall, Id::kMakeCall, Id::kRedial};
    return node;
}

/// What every device for calls has.
Model withCallControl(Owner owner, const Identity& identity) {
    Model model = Model::bare(nodeOf(owner, identity));
    model.product = identity.product;
    model.inputButtons = {kTalk, kMute, kMuteChanged, kReject};
    model.outputButtons = {kRing, kCallActive, kAskVersions};
    model.outputValues.push_back(kMute);
    model.featureButtons[kMute] = false;
    model.tuningVersions = {3, 12, 0};
    model.nodes[kRoot].commands.push_back(Id::kTuning);
    return model;
}

} // namespace

Model Model::bare(Node root) {
    Model model;
    model.product = "Virtual device";
    model.outputValues = {kSignOn};
    model.nodes[kRoot] = std::move(root);
    return model;
}

Model Model::corded() {
    Model model = withCallControl(
        C, {"the headset", "Virtual corded headset", 0x0C17, 120, "VC2-00021", "VIRTUALCORDED002"});
    model.versionNumber = 0x0120;
    addWearingSensor(model.nodes[kRoot]);
    return model;
}

Model Model::base() {
    Model model =
        withCallControl(B, {"the base", "Virtual base", 0x0C18, 305, "VB2-00108", "VIRTUALBASE00002"});
    model.versionNumber = 0x0305;
    for (const uint8_t line : {kPstnLine, kVoipLine, kMobileLine}) {
        model.inputButtons.push_back(line);
        model.outputValues.push_back(line);
        model.featureButtons[line] = false;
    }
    for (const uint8_t hold : {kPstnHold, kVoipHold, kMobileHold}) {
        model.outputValues.push_back(hold);
        model.featureButtons[hold] = false;
    }
    model.inputButtons.insert(model.inputButtons.end(), {kHoldChanged, kAudioLink, kUndocked, kBatteryLevel,
                                                         kInRange, kPhoneConnected});
    model.featureButtons[kUndocked] = true;
    model.featureButtons[kPhoneConnected] = true;
    model.featureValues[kAudioLink] = 0;
    model.featureValues[kBatteryLevel] = 4;
    model.featureValues[kHeadsetsInConference] = 1;
    model.versionValues[kBaseVersion] = 305;
    model.versionValues[kBluetoothVersion] = 52;
    model.hasPipe = true;
    model.pipeSerials[0x0A15] = "VIRTUALHEADSET02";
    model.pipeSerials[0x0A17] = "VH2-00417";
    model.pipeSerials[0x0A19] = "2417";
    addPort(model.nodes[kRoot], kHeadsetAddress);
    model.nodes[kHeadsetAddress] = wirelessHeadset();
    model.nodes[kPhoneAddress] = mobilePhone();
    return model;
}

Model Model::display() {
    Model model = withCallControl(
        D, {"the speakerphone", "Virtual speakerphone", 0x0C16, 141, "VD2-00033", "VIRTUALDISPLAY02"});
    model.versionNumber = 0x0141;
    model.inputButtons.push_back(kDialPad);
    model.outputValues.push_back(kPipeMode);
    model.featureButtons[kDisplay] = false;
    model.featureButtons[kPipeAcknowledged] = false;
    model.hasDialPad = true;
    model.hasPipe = true;
    addBattery(model.nodes[kRoot]);
    return model;
}

} // namespace VirtualWq
