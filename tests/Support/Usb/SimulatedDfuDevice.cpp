#include "tests/Support/Usb/SimulatedDfuDevice.h"

#include <algorithm>
#include <optional>
#include <utility>

using Reply = SimulatedUsbDevice::Reply;

namespace {

constexpr uint8_t kStalledPacket = 15;

constexpr const char* kInDfuMode = "12 01 00 02 FE 01 00 40 7F 04 06 01 23 01 00 00 00 01 "
                                   "09 02 1B 00 01 01 00 80 32 "
                                   "09 04 00 00 00 FE 01 02 00 "
                                   "09 21 0F E8 03 40 00 10 01";
constexpr const char* kAtRunTime = "12 01 00 02 00 00 00 40 7F 04 06 01 23 01 00 00 00 01 "
                                   "09 02 2B 00 02 01 00 80 32 "
                                   "09 04 00 00 00 FE 01 01 00 "
                                   "09 21 0F E8 03 40 00 10 01 "
                                   "09 04 01 00 01 E0 01 01 00 "
                                   "07 05 81 03 10 00 01";

} // namespace

SimulatedUsbDevice::Description SimulatedDfuDevice::describe() {
    const bool isDfu = mode == Mode::Dfu;
    state = isDfu ? kIdle : kAppIdle;
    status = 0;

    Description description{.descriptors = bytesOf(isDfu ? kInDfuMode : kAtRunTime)};
    const auto put = [&](size_t offset, uint16_t word) {
        description.descriptors[offset] = static_cast<uint8_t>(word);
        description.descriptors[offset + 1] = static_cast<uint8_t>(word >> 8);
    };
    put(8, vendorId);
    put(10, isDfu ? dfuModeProductId.value_or(productId) : productId);
    put(12, release);
    description.descriptors[38] = attributes;
    put(39, detachTimeoutMs);
    put(41, transferSize);
    if (!isDfu) description.drivers[1] = "btusb";
    return description;
}

bool SimulatedDfuDevice::reset() {
    if (mode == Mode::RunTime && state != kAppDetach) return false;
    mode = mode == Mode::Dfu && isFlashComplete && !staysInDfuMode ? Mode::RunTime : Mode::Dfu;
    return true;
}

Reply SimulatedDfuDevice::fail(uint8_t errorStatus) {
    if (mode == Mode::Dfu) {
        state = kError;
        status = errorStatus;
    }
    return Reply::Stall;
}

Reply SimulatedDfuDevice::control(const Platform::UsbSetup& setup, Bytes& data) {
    constexpr uint8_t kClassRequestToInterface = 0x21;
    if ((setup.requestType & 0x7F) != kClassRequestToInterface || setup.index != 0) return Reply::Stall;
    if (const std::optional<Reply> reply = fault ? fault(setup) : std::nullopt) return *reply;
    if (!isPlugged() || state == kManifestWaitReset) return Reply::Stall;

    switch (setup.request) {
    case kDetach:
        if (state != kAppIdle && state != kAppDetach) break;
        detachValues.push_back(setup.value);
        state = kAppDetach;
        return Reply::Done;
    case kDnload:
        return download(setup.value, data);
    case kUpload:
        return upload(data);
    case kGetStatus:
        advance();
        data = {status,
                static_cast<uint8_t>(pollTimeoutMs),
                static_cast<uint8_t>(pollTimeoutMs >> 8),
                static_cast<uint8_t>(pollTimeoutMs >> 16),
                state,
                0};
        if (state == kManifest && state != hangsIn && (attributes & kManifestationTolerant))
            state = kManifestSync;
        return Reply::Done;
    case kClrStatus:
        if (state != kError) break;
        state = kIdle;
        status = 0;
        return Reply::Done;
    case kGetState:
        data = {state};
        return Reply::Done;
    case kAbort:
        if (state != kIdle && state != kDownloadIdle && state != kUploadIdle) break;
        state = kIdle;
        return Reply::Done;
    }
    return fail(kStalledPacket);
}

/// The device's own work goes on by one step with each DFU_GETSTATUS.
void SimulatedDfuDevice::advance() {
    if (state == hangsIn) return;
    if (state == kDownloadSync)
        state = pollTimeoutMs > 0 ? kDownloadBusy : kDownloadIdle;
    else if (state == kDownloadBusy)
        state = kDownloadIdle;
    else if (state == kManifestSync)
        state = std::exchange(m_hasManifested, true) ? kIdle : kManifest;
    else if (state == kManifest)
        state = kManifestWaitReset;
}

Reply SimulatedDfuDevice::download(uint16_t number, const Bytes& data) {
    const bool isFirst = state == kIdle && !data.empty();
    if ((!isFirst && state != kDownloadIdle) || data.size() > transferSize) return fail(kStalledPacket);
    if (isFirst) {
        flash.clear();
        m_hasManifested = false;
        downloadBegins();
    }
    blocks.push_back({number, data});
    flash.insert(flash.end(), data.begin(), data.end());
    isFlashComplete = data.empty();
    state = data.empty() ? kManifestSync : kDownloadSync;
    return Reply::Done;
}

Reply SimulatedDfuDevice::upload(Bytes& data) {
    if (state != kIdle && state != kUploadIdle) return fail(kStalledPacket);
    if (state == kIdle) m_uploaded = 0;
    const size_t count = std::min(data.size(), flash.size() - m_uploaded);
    state = count < data.size() ? kIdle : kUploadIdle;
    data.assign(flash.data() + m_uploaded, flash.data() + m_uploaded + count);
    m_uploaded += count;
    return Reply::Done;
}
