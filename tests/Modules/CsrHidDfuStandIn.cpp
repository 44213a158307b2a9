// Stands in for the library "CsrHidDfu.so" of `CsrHidDFU`, and writes into a `CsrHidDevice`. It has no
// thread: each question for the progress sends one more report. The download of a single byte stands still
// for ever. It uses the HID access layer that the loading program or its Tesselkit exports.

#include "DeviceManager/HID/HidAccess.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>

namespace {

enum Result : int32_t { Success = 0, Failed = -5, Running = -14 };
constexpr size_t kBlockBytes = 50;

std::wstring devicePath;
std::string image;
size_t sentBytes = 0;
int checkingPolls = 0;
Result result = Success;

Result send(char command, std::string_view data = {}) {
    uint8_t report[64] = {1, static_cast<uint8_t>(command), static_cast<uint8_t>(data.size())};
    std::ranges::copy(data, report + 3);
    HIDAL_Device* const device = hidal_open(devicePath.c_str());
    const bool isSent = device && hidal_write_output(device, report, sizeof(report)) == HIDAL_OK;
    hidal_close(device);
    return isSent ? Success : Failed;
}

void goOn() {
    if (image.size() == 1) return;
    const std::string_view block = std::string_view(image).substr(sentBytes, kBlockBytes);
    if (block.empty())
        result = --checkingPolls > 0 ? Running : send('E');
    else if (send('D', block) == Success)
        sentBytes += block.size();
    else
        result = Failed;
}

} // namespace

extern "C" {

TESSEL_API int32_t hidDfuConnect(uint16_t vid, uint16_t pid, uint16_t, uint16_t) {
    for (const std::wstring& path : hidal_get_all_paths())
        if (hidal_get_vid_pid(path) == (uint32_t{pid} << 16 | vid)) devicePath = path;
    return devicePath.empty() ? Failed : Success;
}

TESSEL_API int32_t hidDfuDisconnect() {
    return std::exchange(devicePath, {}).empty() ? Failed : Success;
}

TESSEL_API int32_t hidDfuUpgrade(const char* fileName) {
    std::ifstream file(fileName, std::ios::binary);
    image.assign(std::istreambuf_iterator<char>(file), {});
    if (image.empty() || send('B') != Success) return Failed;
    sentBytes = 0;
    checkingPolls = 2;
    result = Running;
    return Success;
}

TESSEL_API uint8_t hidDfuGetProgress() {
    if (result == Running) goOn();
    return result == Success ? 100
                             : static_cast<uint8_t>(std::min<size_t>(sentBytes * 100 / image.size(), 99));
}

TESSEL_API int32_t hidDfuGetResult() {
    return result;
}

TESSEL_API const char* hidDfuGetLastError() {
    return "The device did not take a report.";
}

TESSEL_API int32_t hidDfuResetDevice() {
    return send('R');
}

// The handler only looks these up.
TESSEL_API void hidDfuGetVersion() {}
TESSEL_API void hidDfuBackup() {}
TESSEL_API void hidDfuSendCommand() {}
}
