#pragma once

#include "tools/virtual-headset/WqResponder.h"

#include <map>
#include <string>
#include <vector>

namespace VirtualWq {

// Where the base has its headset, and the headset its mobile phone.
constexpr Address kHeadsetAddress = 0x20000000;
constexpr Address kPhoneAddress = 0x23000000;

/// All that tells one second-generation device from another. Usages are those of page 0xFFA2. A test may
/// change a model before it makes the device.
struct Model {
    std::string product;
    uint16_t versionNumber = 0x0100;

    std::vector<uint8_t> inputButtons;
    std::vector<uint8_t> outputButtons;
    std::vector<uint8_t> outputValues;         ///< 16 bits each, at most 31; a value of 0 asks for nothing
    std::map<uint8_t, bool> featureButtons;    ///< with their first states
    std::map<uint8_t, uint16_t> featureValues; ///< at most 31
    std::map<uint8_t, uint16_t> versionValues; ///< the input report that answers the output button 0xF2
    bool hasDialPad = false;                   ///< the input value 0x9B
    bool hasPipe = false;                      ///< the 64-byte report of usage 0x30, in both directions
    std::map<uint16_t, std::string>
        pipeSerials; ///< what it answers to the serial-number requests on the pipe

    std::map<Address, Node> nodes;
    std::vector<uint16_t> tuningVersions; ///< of the root's tuning files

    /// Only sign-on and the WQ report, over a root with exactly these ids.
    static Model bare(Node root = {});
    /// A corded headset with a wearing sensor.
    static Model corded();
    /// A wireless base with three lines, a headset behind it and a mobile phone behind that.
    static Model base();
    /// A speakerphone with a display, a dial pad and a battery.
    static Model display();
};

} // namespace VirtualWq
