#include "Firmware/DfuBehaviour.h"

#include "Api/Devices/ProductIds.h"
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
#include "Utility/PathUtils.h"

#include <functional>
#include <memory>
#include <vector>

namespace {

template <typename Handler>
IFWUpdate* make(IDeviceManager* manager, const wchar_t* devicePath, const wchar_t* fileName,
                const AdditionalFWParams*) {
    return new Handler(devicePath, fileName, manager);
}

/// A built-in handler serves every combination of its row's types and products.
struct BuiltInHandler {
    IFWUpdate* (*make)(IDeviceManager*, const wchar_t*, const wchar_t*, const AdditionalFWParams*);
    std::vector<DFUFileType> types;
    std::vector<ProductRange> products;
};

std::vector<BuiltInHandler> builtInHandlers() {
    // clang-format off
    return {
        {make<PnxDFU>,        {DFU_FILE_USB},                    {{0xAA00, 0xAA0F}, {0xAA12, 0xAA15}, {0xAA18, 0xAA1B},
                                                                  {0xAB01, 0xAB02}, {0xAB11, 0xAB12}, {0xAC01}, {0xAC11}}},
        {make<TuningDFU>,     {DFU_FILE_TUNING},                 {{0xAB01, 0xAB02}, {0xAB11, 0xAB12}, {0xAC01}, {0xAC11},
                                                                  {0xAC21}, {0xAC2A}}},
        {make<MarivoBC5DFU>,  {DFU_FILE_BC5},                    {{0xAC01}, {0xAC11}, {0xAC20, 0xAC22}, {0xAC24, 0xAC26},
                                                                  {0xAC29, 0xAC2B}}},
        {make<MirrowDFU>,     {DFU_FILE_USB},                    {{0x1200}}},
        {make<TavikUsbDFU>,   {DFU_FILE_USB},                    {{0xAD03, 0xAD05}}},

        {make<Dect::OrrinBaseDFU>,  {DFU_FILE_BASE, DFU_FILE_HEADSET}, {{0xAB01, 0xAB02}, {0xAB11, 0xAB12}}},
        {make<Dect::MarivoBaseDFU>, {DFU_FILE_BASE, DFU_FILE_HEADSET}, {{0xAB03, 0xAB05}, {0xAC01}, {0xAC11},
                                                                        {0xAC20, 0xAC22}, {0xAC24, 0xAC2B},
                                                                        {0xACFC, 0xACFF}}},
        {make<Dect::MarivoBaseDFU>, {DFU_FILE_TUNING},                 {{0xAB03, 0xAB05}, {0xAC20}, {0xAC22},
                                                                        {0xAC24, 0xAC29}, {0xAC2B}, {0xACFC, 0xACFF}}},
        {make<Dect::MarivoBaseDFU>, {DFU_FILE_PIC},                    {{0xAC20, 0xAC22}, {0xAC24, 0xAC2B},
                                                                        {0xACFC, 0xACFD}}},
        {make<Dect::MarivoBaseDFU>, {DFU_FILE_LANGUAGE},               {{0xAB03, 0xAB05}, {0xAC27, 0xAC28}, {0xAC2B},
                                                                        {0xACFC, 0xACFF}}},
        {make<Dect::VenloDFU>,      {DFU_FILE_USB},                    {{0xCA01}, {0xCA03}}},
        {make<Dect::VenloDFU>,      {DFU_FILE_BASE},                   {{0xCA01}}},
        {make<ConexantDFU>,   {DFU_FILE_USB},                    {std::begin(ProductSet::kConexant),
                                                                  std::end(ProductSet::kConexant)}},
    };
    // clang-format on
}

} // namespace

int SetupDfuBehaviour(IDeviceManager& deviceManager, UpdateRequesterImp& requester) {
    auto factory = std::make_unique<DFUHandlerFactory>(
        Converter::ConvertAnyToUTF8String(Corvex::PathUtils::getDevicePluginDirectory()), &deviceManager);
    for (const BuiltInHandler& row : builtInHandlers()) {
        std::vector<int> pids;
        for (const ProductRange& range : row.products)
            for (int pid = range.first; pid <= range.last; ++pid)
                pids.push_back(pid);
        factory->RegisterStaticHandler(pids, row.types, std::bind_front(row.make, &deviceManager));
    }
    requester.SetFactory(std::move(factory));
    return 0;
}
