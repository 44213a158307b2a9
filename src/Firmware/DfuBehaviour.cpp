#include "Firmware/DfuBehaviour.h"

#include "Api/Devices/FirmwareProducts.h"
#include "Base/TypeConverter.h"
#include "Firmware/Handlers/ConexantDFU.h"
#include "Firmware/Handlers/Dect/DectBaseDFU.h"
#include "Firmware/Handlers/Dect/VenloDFU.h"
#include "Firmware/Handlers/MarivoBC5DFU.h"
#include "Firmware/Handlers/MirrowDFU.h"
#include "Firmware/Handlers/PnxDFU.h"
#include "Firmware/Handlers/TavikUsbDFU.h"
#include "Firmware/Handlers/TuningDFU.h"
#include "Firmware/Manager/UpdateRequesterImp.h"
#include "Utility/Installation/PathUtils.h"

#include <concepts>
#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace {

template <typename Handler>
IFWUpdate* make(IDeviceManager* manager, const wchar_t* devicePath, const wchar_t* fileName,
                const AdditionalFWParams* params) {
    // A base also takes the images of its headset.
    if constexpr (std::derived_from<Handler, Dect::FwuCommonDFU>)
        return new Handler(devicePath, fileName, manager, params);
    else
        return new Handler(devicePath, fileName, manager);
}

IFWUpdate* makeTavik(IDeviceManager* manager, const wchar_t* devicePath, const wchar_t* fileName,
                     const AdditionalFWParams* params) {
    return new TavikUsbDFU(devicePath, fileName, manager, params && params->pid == ProductId::kKVA6xx);
}

/// A built-in handler serves every combination of its row's types and products.
struct BuiltInHandler {
    IFWUpdate* (*make)(IDeviceManager*, const wchar_t*, const wchar_t*, const AdditionalFWParams*);
    std::vector<DFUFileType> types;
    std::span<const ProductRange> products;
};

std::vector<BuiltInHandler> builtInHandlers() {
    // clang-format off
    return {
        {make<PnxDFU>,              {DFU_FILE_USB},                    ProductSet::kPnxUsbDfu},
        {make<TuningDFU>,           {DFU_FILE_TUNING},                 ProductSet::kTuningDfu},
        {make<MarivoBC5DFU>,        {DFU_FILE_BC5},                    ProductSet::kMarivo},
        {make<MirrowDFU>,           {DFU_FILE_USB},                    ProductSet::kMirrowUsbDfu},
        {makeTavik,                 {DFU_FILE_USB},                    ProductSet::kTavikUsbDfu},
        {make<Dect::OrrinBaseDFU>,  {DFU_FILE_BASE, DFU_FILE_HEADSET}, ProductSet::kOrrin},
        {make<Dect::MarivoBaseDFU>, {DFU_FILE_BASE, DFU_FILE_HEADSET}, ProductSet::kMarivoBaseDfu},
        {make<Dect::MarivoBaseDFU>, {DFU_FILE_TUNING},                 ProductSet::kMarivoTuningDfu},
        {make<Dect::MarivoBaseDFU>, {DFU_FILE_PIC},                    ProductSet::kMarivoPicDfu},
        {make<Dect::MarivoBaseDFU>, {DFU_FILE_LANGUAGE},               ProductSet::kMarivoLanguageDfu},
        {make<Dect::VenloDFU>,      {DFU_FILE_USB},                    ProductSet::kVenloUsbDfu},
        {make<Dect::VenloDFU>,      {DFU_FILE_BASE},                   ProductSet::kVenloBaseDfu},
        {make<ConexantDFU>,         {DFU_FILE_USB},                    ProductSet::kConexant},
    };
    // clang-format on
}

} // namespace

int SetupDfuBehaviour(IDeviceManager& deviceManager, UpdateRequesterImp& requester) {
    auto factory = std::make_unique<DFUHandlerFactory>(utf8(Corvex::PathUtils::getDevicePluginDirectory()),
                                                       &deviceManager);
    for (const BuiltInHandler& row : builtInHandlers())
        factory->RegisterStaticHandler(productIdsOf(row.products), row.types,
                                       std::bind_front(row.make, &deviceManager));
    requester.SetFactory(std::move(factory));
    return 0;
}
