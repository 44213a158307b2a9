#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/Manager/DeviceManager.h"
#include "DeviceManager/Model/DeviceAttributes.h"

#include <span>

namespace {

using NonOperDevice = IDeviceManagerInternal::NonOperDevice;
using Products = std::span<const uint16_t>;

constexpr uint16_t kConsumerPage = 0x000C;
constexpr uint16_t kBootloaderPage = 0xFF99;

// clang-format off
constexpr uint16_t kTavikProducts[]   = {0xAD03, 0xAD04, 0xAD05};
constexpr uint16_t kMirrowProducts[]  = {0x1200};
constexpr uint16_t kCardamoProducts[] = {0xAE02};
constexpr uint16_t kVenloProducts[]   = {0xCA01};
constexpr uint16_t kPnxProducts[]     = {0xAC01, 0xAC11, 0xAA00, 0xAA01, 0xAA02, 0xAA03, 0xAA04, 0xAA05, 0xAA06,
                                         0xAA07, 0xAA08, 0xAA09, 0xAA12, 0xAA13, 0xAA14, 0xAA15, 0xAB01, 0xAB11};
constexpr uint16_t kHidCsrProducts[]  = {0x0117, 0x0118, 0x0119, 0x011E, 0x011F, 0x0120, 0x0121, 0x012E, 0x011A,
                                         0x011C, 0x0127, 0x02FA, 0x02FB, 0x02FC, 0x02F7, 0x02F6, 0x011B, 0x011D,
                                         0x0130, 0x0132, 0x0133, 0x0134, 0x0135, 0x0137, 0x0138, 0x0140, 0x0141,
                                         0x0142, 0x0143, 0x0147, 0x02F2, 0x02F3, 0x02F4, 0x02F5, 0x0146, 0x0151,
                                         0x0152, 0x014B, 0x02ED, 0x02EE, 0x02EF, 0x02EA, 0x02EB, 0x02EC, 0x0159,
                                         0x0155, 0xB01A, 0x0154, 0x015A, 0x015B, 0x0162, 0xA511, 0xA512, 0xA513,
                                         0x8201, 0x8202, 0x8203, 0x0167, 0x0168, 0x0169, 0x016A, 0x016B, 0x016C};
constexpr uint16_t kCsrProducts[]     = {0x0413, 0x0414, 0x0415, 0x0416, 0x0417, 0x0418, 0x0419, 0x0100, 0x0101,
                                         0x0104, 0x0106, 0x0107, 0x0108, 0x010A, 0x010B, 0x010C, 0x010D, 0x010E,
                                         0x0113, 0x0114, 0x0115, 0x0122, 0x0123, 0x0124, 0x0125, 0x0717, 0x0718,
                                         0x0139, 0x013A, 0x013B, 0x013C};

/// Ids that only a bootloader shows, with the products that it may belong to.
struct Bootloader {
    uint16_t vendorId;
    uint16_t productId;
    Products products;
    bool hasSerialNumber;
};
constexpr Bootloader kBootloaders[] = {
    {0x047F, 0xAD02, kTavikProducts,   false},
    {0x047F, 0xFF75, kMirrowProducts,  false},
    {0x047F, 0xAEFF, kCardamoProducts, false},
    {0x04CC, 0xACED, kPnxProducts,     false},
    {0x0D9A, 0x005D, kVenloProducts,   true},
    {0x047F, 0xFFFE, kHidCsrProducts,  false},
};

/// Products that keep their id in the bootloader: only their reports tell.
constexpr uint16_t kKtlDevices[] = {0xC02F, 0xC03C, 0xC034};
constexpr uint16_t kJ2Devices[]  = {0xC00E, 0xC00F, 0xC01E, 0xC01F, 0xC022, 0xC024, 0x0C23, 0xC025, 0xC015, 0xC017,
                                    0xC016, 0xC018, 0xC019, 0xC01B, 0xC01A, 0xC01C, 0xC026, 0xC028, 0xC027, 0xC029,
                                    0xC032, 0xC033, 0xC023, 0xC037, 0xC057, 0xC058, 0xC055, 0xC056, 0xC03A, 0xC035,
                                    0xC036, 0xC038, 0xC039, 0xC03D, 0xC03E, 0xC03F, 0xC04A, 0xC04B, 0xC04C, 0xC04D,
                                    0xC04E, 0xC04F, 0xC050, 0xC052, 0xC053, 0xC054, 0xC059};
// clang-format on

class OpenHandle {
public:
    explicit OpenHandle(const std::wstring& path) : m_device(hidal_open(path.c_str())) {}
    ~OpenHandle() { hidal_close(m_device); }
    OpenHandle(const OpenHandle&) = delete;
    OpenHandle& operator=(const OpenHandle&) = delete;

    HIDAL_Device* get() const { return m_device; }
    std::wstring serialNumber() const { return hidal_get_serial_number(m_device); }
    /// 0 when the device cannot be opened or read.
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
    if (DeviceAttributes(device.get()).HasBtnUsage(kBootloaderPage, 4, ReportTypeInput)) return {};
    std::vector<uint16_t> products{productId};
    if (productId == 0xC01B) products.push_back(0xC017);
    if (productId == 0xC03A) products.push_back(0xC037);
    return makeRecord(vendorId, productId, products, device.serialNumber());
}

NonOperDevice KtlDeviceBrick(const std::wstring& path, uint16_t vendorId, uint16_t productId,
                             IDeviceManager& manager) {
    const OpenHandle device(path);
    if (device.usagePage() != kConsumerPage) return {};
    IDevice* working = nullptr;
    if (manager.getDevice(vendorId, productId, &working) == DM_RESULT_SUCCESS && working) {
        working->Release();
        return {};
    }
    return makeRecord(vendorId, productId, {&productId, 1}, device.serialNumber());
}

/// An empty record for a device that works, or that cannot be asked.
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
    if (std::ranges::find(kKtlDevices, productId) != std::end(kKtlDevices))
        return KtlDeviceBrick(path, vendorId, productId, manager);
    if (std::ranges::find(kJ2Devices, productId) != std::end(kJ2Devices))
        return J2_6_x0Brick(path, vendorId, productId);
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
        keep(makeRecord(kCorvexVendorId, 0x00FF, kCsrProducts, L""), path);

    *count = std::clamp<int32_t>(static_cast<int32_t>(found.size()), 0, std::max(maxCount, 0));
    std::copy_n(found.begin(), *count, devices);
    return DM_RESULT_SUCCESS;
}
