#pragma once

#include "Api/Devices/ProductRange.h"
#include "Api/Firmware/CsrHidDFU.h"
#include "Plugins/Firmware/Common/ByCable/LanguageFilters.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

/// What tells one family of CSR devices from another.
struct CsrFamily {
    using Filter = void(std::vector<DFUFileDescriptor>& plan, std::optional<int32_t> language);

    std::span<const ProductRange> products = {}; ///< those that it accepts; empty for all
    Filter* filter = nullptr;                    ///< null leaves the plan alone
    bool switchesOnVendorPage = false;           ///< a first-generation usage takes it out of HID mode
};

// clang-format off
namespace CsrFamilies {

inline constexpr ProductRange kVireoIds[]   = {{0x0117, 0x0119}, {0x011E, 0x0121}, {0x012E}};
inline constexpr ProductRange kSelvaneIds[] = {{0x011A}, {0x011C}, {0x0137, 0x0138}};
inline constexpr ProductRange kAzuroIds[]   = {{0x011B}, {0x011D}};
inline constexpr ProductRange kGlimraIds[]  = {{0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0147}, {0x0151}};
inline constexpr ProductRange kKeltraIds[]  = {{0x0127}, {0x014B, 0x014C}, {0x0155}, {0x015A, 0x015B}, {0xA511}};

inline constexpr CsrFamily kVireo   = {kVireoIds};
inline constexpr CsrFamily kSelvane = {kSelvaneIds, keepOnlyLanguage,       true};
inline constexpr CsrFamily kAzuro   = {kAzuroIds,   keepOnlyLanguage,       true};
inline constexpr CsrFamily kGlimra  = {kGlimraIds,  dropOtherLanguagePacks};
inline constexpr CsrFamily kKeltra  = {kKeltraIds,  keepOnlyLanguage};
inline constexpr CsrFamily kFornax  = {};

} // namespace CsrFamilies
// clang-format on

/// The handler of a family of CSR devices. After the download it waits for the component's own product.
class CsrFamilyDFU : public CsrHidDFU {
public:
    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                 const std::vector<BTDeviceSettingParams>& settings) override;

protected:
    /// The other arguments are those of `CsrHidDFU`.
    template <typename... Arguments>
    explicit CsrFamilyDFU(const CsrFamily& family, Arguments... arguments)
        : CsrHidDFU(arguments...), m_family(family) {}

    bool switch_to_driverless_dfu(IDevice* device) override;
    bool is_update_acceptable(IDevice* device, unsigned int languageId, std::wstring version) override;
    bool wait_for_any_target_device(HID_VIDPID& found) override;

private:
    const CsrFamily m_family;
};

/// The handler of one family, made with the arguments of `CsrHidDFU`.
template <const CsrFamily& Family>
class CsrHandlerOf : public CsrFamilyDFU {
public:
    template <typename... Arguments>
    explicit CsrHandlerOf(Arguments... arguments) : CsrFamilyDFU(Family, arguments...) {}
};

using SelvaneDFU = CsrHandlerOf<CsrFamilies::kSelvane>;
using AzuroDFU = CsrHandlerOf<CsrFamilies::kAzuro>;
using GlimraDFU = CsrHandlerOf<CsrFamilies::kGlimra>;
using KeltraDFU = CsrHandlerOf<CsrFamilies::kKeltra>;
using FornaxDFU = CsrHandlerOf<CsrFamilies::kFornax>;
