#include "Api/Updates/uiDFURulesFile.h"
#include "Firmware/Manager/DFURulesFile.h"
#include "Updates/UpdateCoordinator/Rules.h"
#include "Utility/Files/ArchiveUtils.h"
#include "tests/Fuzz/Fuzz.h"

#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

// The input is a "rules.json", which goes to its three readers: the page's, the jobs' and the firmware-update
// manager's.

// The JSON library is not instrumented and so gives no guidance. The last seeds bring other kinds of value,
// and depth.
std::vector<Fuzz::Bytes> Fuzz::seeds() {
    return {
        bytesOf(R"({"type": "firmware", "version": "2", "setId": "1.2", "setid": "1.2", "shouldReplug": true,
"releaseDate": "", "releaseNotes": "", "CSRVersion": "1F", "pstoremap": [{"version": "1", "filename": "usb.dfu"}],
"components": [{"type": "usb", "pid": "0xAB01", "filename": "usb.dfu", "maxDuration": 5, "DFUFileType": "full"},
{"type": "lang", "transport": "wqftp", "languageId": "0x409", "language": "en", "CSRReverseCrc32": "AB"},
{"type": "tuning", "headsetId": "3", "maxDuration": 2147483647, "shouldReplug": 1.5}]})"),
        bytesOf(R"({"type": "software", "pidList": ["0x1", "C0"], "usagePage": 65440, "components": [
{"order": 1, "fileType": "pkg", "fileName": "a", "description": "\u00e4", "loadLibs": [{"name": "b"}]},
{"files": [{"type": "dll", "name": "c"}], "plugins": [{"id": -1e3, "name": "d", "pluginType": null}]}]})"),
        bytesOf(R"({"components": [[], 7, null, {"pid": {}}], "pstoremap": {"a": []}, "pidList": {"b": 1}})"),
        bytesOf(R"({"components": )" + std::string(1500, '['))};
}

void Fuzz::run(ByteView input) {
    const std::string text = textOf(input);
    UpdateDuration::CalculateUpdateDuration(uiDFURulesFile::deserialize(text).components);

    Rules::RulesFile<Rules::DFUComponent>().Parse(text);
    Rules::RulesFile<Rules::FWComponent>().Parse(text);
    Rules::RulesFile<Rules::PluginComponent>().Parse(text);

    [[maybe_unused]] static const bool isZipped =
        Corvex::ArchiveUtils::zipFiles({fileWith("usb.dfu", bytesOf("data"))}, "archive.zip") &&
        std::filesystem::create_directories("unpacked");
    try {
        DFURulesFile rules;
        decodeRulesFile("archive.zip", fileWith(kRulesFileName, input), "unpacked", rules);
    } catch (const std::runtime_error&) {
        // That is how it refuses a key of the wrong kind.
    }
}
