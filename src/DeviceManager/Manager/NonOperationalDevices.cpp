#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/HID/InstalledDevices.h"
#include "DeviceManager/Manager/DeviceManager.h"
#include "DeviceManager/Model/DeviceAttributes.h"

#include <algorithm>
#include <cwchar>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace {

using NonOperDevice = IDeviceManagerInternal::NonOperDevice;
using Products = std::vector<int>;

// clang-format off
/// The ids of a bootloader. A device that shows them may be any product whose firmware is written through it.
struct Bootloader {
    uint16_t vendorId;
    uint16_t productId;
    std::span<const ProductRange> products; ///< those of a built-in handler
    /// The libraries that write through it. The installed-devices file names their products.
    std::span<const std::string_view> libraries = {};
    bool hasSerialNumber = false;
};

constexpr ProductRange kCardamo[] = {{0xAE02}};
/// They take their firmware by file transfer, but may show the bootloader of CSR devices.
constexpr ProductRange kByFileTransfer[] = {{0x0154}, {0x0162}, {0x0167, 0x016C}};
constexpr ProductRange kDellHeadsets[] = {{0xA511, 0xA513}};
constexpr std::string_view kHidCsrLibraries[] = {"Cedar", "Linden", "Zephra"};
constexpr std::string_view kCsrLibraries[]    = {"Alder"};

constexpr Bootloader kHidBootloaders[] = {
    {kCorvexVendorId,          ProductId::kTavikBootloader,   ProductSet::kTavikUsbDfu},
    {kCorvexVendorId,          ProductId::kMirrowBootloader,  ProductSet::kMirrowUsbDfu},
    {kCorvexVendorId,          ProductId::kCardamoBootloader, kCardamo},
    {kPnxVendorId,             ProductId::kPnxBootloader,     ProductSet::kPnxUsbDfu},
    {kVenloBootloaderVendorId, ProductId::kVenloBootloader,   ProductSet::kVenloBaseDfu, {}, true},
    {kCorvexVendorId,          ProductId::kHidCsrBootloader,  kByFileTransfer, kHidCsrLibraries},
    {kDellVendorId,            ProductId::kHidCsrBootloader,  kDellHeadsets},
};
/// It is no HID device.
constexpr Bootloader kCsrBootloader = {kCorvexVendorId, ProductId::kCsrBootloader, {}, kCsrLibraries};

/// Beside the products with an audio chip, this one shows kBootloaderPage in its bootloader.
constexpr eProductID kJ2WithoutHandler = 0x0C23;

/// A device with an audio chip that shows the first id in its bootloader may also be the second product.
constexpr std::pair<int, int> kJ2Alternatives[] = {{0xC01B, 0xC017}, {0xC03A, 0xC037}};
// clang-format on

Products productsOf(const Bootloader& bootloader) {
    Products products = productIdsOf(bootloader.products);
    if (bootloader.libraries.empty()) return products;
    InstalledDevices installed;
    GetInstalledDevices(installed);
    for (const auto& entry : installed.dfu) {
        const std::filesystem::path library = utf8(entry->USBDFUHandler);
        if (std::ranges::count(bootloader.libraries, library.stem().string()) != 0)
            products.push_back(ConvertTo<uint16_t>::From(entry->ProductID, base::hex));
    }
    return products;
}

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

NonOperDevice makeRecord(uint16_t vendorId, uint16_t productId, const Products& products,
                         const std::wstring& serialNumber) {
    NonOperDevice record;
    const size_t count = std::min(products.size(), std::size(record.candidateProductIds));
    if (count < products.size()) LOG_ERROR("A bootloader has too many products: %zu", products.size());
    record.vendorId = vendorId;
    record.productId = productId;
    copyText(record.serialNumber, serialNumber);
    record.candidateCount = static_cast<uint16_t>(count);
    std::copy_n(products.begin(), count, record.candidateProductIds);
    return record;
}

NonOperDevice J2_6_x0Brick(const std::wstring& path, uint16_t vendorId, uint16_t productId) {
    const OpenHandle device(path);
    if (device.usagePage() != kBootloaderPage) return {};
    if (DeviceAttributes(device.get())
            .HasBtnUsage(kBootloaderPage, BootloaderUsage::kFirmwareRunning, ReportTypeInput))
        return {};
    Products products{productId};
    for (const auto& [shown, other] : kJ2Alternatives)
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
    return makeRecord(vendorId, productId, {productId}, device.serialNumber());
}

/// Returns an empty record for a device that works, or that cannot be asked.
NonOperDevice checkDevice(const std::wstring& path, IDeviceManager& manager) {
    const uint32_t ids = hidal_get_vid_pid(path);
    const auto vendorId = static_cast<uint16_t>(ids & 0xFFFF);
    const auto productId = static_cast<uint16_t>(ids >> 16);
    for (const Bootloader& known : kHidBootloaders)
        if (known.vendorId == vendorId && known.productId == productId)
            return makeRecord(vendorId, productId, productsOf(known),
                              known.hasSerialNumber ? OpenHandle(path).serialNumber() : L"");
    if (vendorId != kCorvexVendorId) return {};
    if (isIn(ProductSet::kKtl, productId)) return KtlDeviceBrick(path, vendorId, productId, manager);
    if (isIn(ProductSet::kConexant, productId) || productId == kJ2WithoutHandler)
        return J2_6_x0Brick(path, vendorId, productId);
    return {};
}

/// Two interfaces of one device count once. Without a serial number the port tells devices apart.
bool isSameDevice(const NonOperDevice& a, const NonOperDevice& b) {
    return a.vendorId == b.vendorId && a.productId == b.productId &&
           std::wcscmp(a.serialNumber, b.serialNumber) == 0 &&
           (*a.serialNumber ||
            hidal_private_get_location_id(a.devicePath) == hidal_private_get_location_id(b.devicePath));
}

} // namespace

DMResult DeviceManager::getNonOperDeviceInfo(int32_t maxCount, int32_t* count, NonOperDevice* devices) {
    FUNCLOG;
    if (!count || !devices) return DM_RESULT_ILLEGAL_ARGUMENT;
    std::vector<NonOperDevice> found;
    for (const std::wstring& path : hidal_get_all_paths()) {
        NonOperDevice record = xcptnet(NonOperDevice{}, [&] { return checkDevice(path, *this); });
        copyText(record.devicePath, path);
        const auto isSame = [&](const NonOperDevice& other) { return isSameDevice(record, other); };
        if (record.vendorId != 0 && std::ranges::none_of(found, isSame)) found.push_back(record);
    }
    for (const std::wstring& path : csr_get_all_paths()) {
        found.push_back(
            makeRecord(kCsrBootloader.vendorId, kCsrBootloader.productId, productsOf(kCsrBootloader), L""));
        copyText(found.back().devicePath, path);
    }

    *count = std::clamp<int32_t>(static_cast<int32_t>(found.size()), 0, std::max(maxCount, 0));
    std::copy_n(found.begin(), *count, devices);
    return DM_RESULT_SUCCESS;
}
