#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/Manager/DeviceManager.h"
#include "DeviceManager/Model/DeviceAttributes.h"

#include <algorithm>
#include <cwchar>
#include <span>
#include <string>
#include <vector>

namespace {

using NonOperDevice = IDeviceManagerInternal::NonOperDevice;
using Products = std::span<const uint16_t>;

// clang-format off
/// Ids that only a bootloader shows, with the products that it may belong to.
struct Bootloader {
    uint16_t vendorId;
    uint16_t productId;
    Products products;
    bool hasSerialNumber;
};
constexpr Bootloader kBootloaders[] = {
    {kCorvexVendorId,          ProductId::kTavikBootloader,   BootloaderCandidates::kTavik,   false},
    {kCorvexVendorId,          ProductId::kMirrowBootloader,  BootloaderCandidates::kMirrow,  false},
    {kCorvexVendorId,          ProductId::kCardamoBootloader, BootloaderCandidates::kCardamo, false},
    {kPnxVendorId,             ProductId::kPnxBootloader,     BootloaderCandidates::kPnx,     false},
    {kVenloBootloaderVendorId, ProductId::kVenloBootloader,   BootloaderCandidates::kVenlo,   true},
    {kCorvexVendorId,          ProductId::kHidCsrBootloader,  BootloaderCandidates::kHidCsr,  false},
};
// clang-format on

class OpenHandle {
public:
    explicit OpenHandle(const std::wstring& path) : m_device(hidal_open(path.c_str())) {}
    ~OpenHandle() { hidal_close(m_device); }
    OpenHandle(const OpenHandle&) = delete;
    OpenHandle& operator=(const OpenHandle&) = delete;

    HIDAL_Device* get() const { return m_device; }
    std::wstring serialNumber() const { return hidal_get_serial_number(m_device); }
    /// Returns 0 when the device cannot be opened or read.
    uint16_t usagePage() const {
        DeviceCaps caps;
        if (!m_device || hidal_get_device_capabilities(hidal_get_parser(m_device).get(), &caps) != HIDAL_OK)
            return 0;
        return caps.UsagePage;
    }

private:
    HIDAL_Device* const m_device;
};

template <size_t Size>
void copyText(wchar_t (&buffer)[Size], const std::wstring& text) {
    buffer[text.copy(buffer, Size - 1)] = L'\0';
}

NonOperDevice makeRecord(uint16_t vendorId, uint16_t productId, Products products,
                         const std::wstring& serialNumber) {
    NonOperDevice record;
    record.vendorId = vendorId;
    record.productId = productId;
    copyText(record.serialNumber, serialNumber);
    record.candidateCount = static_cast<uint16_t>(products.size());
    std::ranges::copy(products, record.candidateProductIds);
    return record;
}

NonOperDevice J2_6_x0Brick(const std::wstring& path, uint16_t vendorId, uint16_t productId) {
    const OpenHandle device(path);
    if (device.usagePage() != kBootloaderPage) return {};
    if (DeviceAttributes(device.get())
            .HasBtnUsage(kBootloaderPage, BootloaderUsage::kFirmwareRunning, ReportTypeInput))
        return {};
    std::vector<uint16_t> products{productId};
    for (const auto& [shown, other] : BootloaderCandidates::kJ2Alternatives)
        if (productId == shown) products.push_back(other);
    return makeRecord(vendorId, productId, products, device.serialNumber());
}

/// Whether the device manager serves an interface of the device with this path. Another device of the same
/// product does not count.
bool hasServedInterface(const std::wstring& path, IDeviceManager& manager) {
    const auto isOfThisDevice = [&](const std::wstring& other) {
        return hidal_get_vid_pid(other) == hidal_get_vid_pid(path) &&
               hidal_private_get_location_id(other) == hidal_private_get_location_id(path);
    };
    return std::ranges::any_of(hidal_get_all_paths(), [&](const std::wstring& other) {
        IDevice* served = nullptr;
        if (!isOfThisDevice(other) || manager.getDevice(other.c_str(), &served) != DM_RESULT_SUCCESS)
            return false;
        served->Release();
        return true;
    });
}

NonOperDevice KtlDeviceBrick(const std::wstring& path, uint16_t vendorId, uint16_t productId,
                             IDeviceManager& manager) {
    const OpenHandle device(path);
    if (device.usagePage() != kConsumerPage || hasServedInterface(path, manager)) return {};
    return makeRecord(vendorId, productId, {&productId, 1}, device.serialNumber());
}

/// Returns an empty record for a device that works, or that cannot be asked.
NonOperDevice checkDevice(const std::wstring& path, IDeviceManager& manager) {
    const uint32_t ids = hidal_get_vid_pid(path);
    const auto vendorId = static_cast<uint16_t>(ids & 0xFFFF);
    const auto productId = static_cast<uint16_t>(ids >> 16);
    for (const Bootloader& known : kBootloaders) {
        if (known.vendorId != vendorId || known.productId != productId) continue;
        const std::wstring serialNumber = known.hasSerialNumber ? OpenHandle(path).serialNumber() : L"";
        return makeRecord(vendorId, productId, known.products, serialNumber);
    }
    if (vendorId != kCorvexVendorId) return {};
    if (isIn(ProductSet::kKtl, productId)) return KtlDeviceBrick(path, vendorId, productId, manager);
    if (isIn(ProductSet::kJ2, productId)) return J2_6_x0Brick(path, vendorId, productId);
    return {};
}

/// Two interfaces of one device count once.
bool isSameDevice(const NonOperDevice& a, const NonOperDevice& b) {
    return a.vendorId == b.vendorId && a.productId == b.productId &&
           std::wcscmp(a.serialNumber, b.serialNumber) == 0;
}

} // namespace

DMResult DeviceManager::getNonOperDeviceInfo(int32_t maxCount, int32_t* count, NonOperDevice* devices) {
    FUNCLOG;
    if (!count || !devices) return DM_RESULT_ILLEGAL_ARGUMENT;
    std::vector<NonOperDevice> found;
    const auto keep = [&](NonOperDevice record, const std::wstring& path) {
        copyText(record.devicePath, path);
        found.push_back(record);
    };
    for (const std::wstring& path : hidal_get_all_paths()) {
        const NonOperDevice record = xcptnet(NonOperDevice{}, [&] { return checkDevice(path, *this); });
        const auto isSame = [&](const NonOperDevice& other) { return isSameDevice(record, other); };
        if (record.vendorId != 0 && std::ranges::none_of(found, isSame)) keep(record, path);
    }
    for (const std::wstring& path : csr_get_all_paths())
        keep(makeRecord(kCorvexVendorId, ProductId::kCsrBootloader, BootloaderCandidates::kCsr, L""), path);

    *count = std::clamp<int32_t>(static_cast<int32_t>(found.size()), 0, std::max(maxCount, 0));
    std::copy_n(found.begin(), *count, devices);
    return DM_RESULT_SUCCESS;
}
