#pragma once

#include "Api/Devices/FirmwareProducts.h"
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

inline constexpr CsrFamily kVireo   = {ProductSet::kVireo};
inline constexpr CsrFamily kSelvane = {ProductSet::kSelvane,       keepOnlyLanguage,       true};
inline constexpr CsrFamily kAzuro   = {ProductSet::kAzuro,         keepOnlyLanguage,       true};
inline constexpr CsrFamily kGlimra  = {ProductSet::kGlimraByCable, dropOtherLanguagePacks};
inline constexpr CsrFamily kKeltra  = {ProductSet::kKeltra,        keepOnlyLanguage};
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
