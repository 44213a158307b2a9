#include "Api/Devices/DeviceTest.h"

#include "Api/Devices/ProductRange.h"

namespace {

// clang-format off
constexpr ProductRange kIsRX640[] = {
    {0x02ED, 0x02EF}, {0x02F6}, {0x02F7}, {0x02FA, 0x02FC}, {0x8201, 0x8203},
};
constexpr ProductRange kIsConnectedDeviceSupport[] = {
    {0x0127}, {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0146}, {0x0147}, {0x014D}, {0x014E},
    {0x0151}, {0x0152}, {0x0154}, {0x0156, 0x016D}, {0xA511}, {0xA512}, {0xB01A},
};
constexpr ProductRange kIsOTADfuEnabled[] = {
    {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0146}, {0x0147}, {0x014D}, {0x014E}, {0x0151},
    {0x0152}, {0x0154}, {0x0156, 0x0159}, {0x015C, 0x016D}, {0xA512}, {0xB01A},
};
constexpr ProductRange kIsLanguageDfuDependent[] = {
    {0x0106, 0x010D}, {0x0113, 0x0115}, {0x011A, 0x011D}, {0x0122, 0x0125}, {0x0127}, {0x0129}, {0x012A},
    {0x0130}, {0x0132, 0x0135}, {0x0137, 0x013C}, {0x0140, 0x0143}, {0x0146}, {0x0147}, {0x014B, 0x014E},
    {0x0151}, {0x0152}, {0x0154, 0x016D}, {0xA511, 0xA513}, {0xAB03, 0xAB05}, {0xAC20, 0xAC22},
    {0xAC24, 0xAC2B}, {0xACFE}, {0xACFF}, {0xB01A}, {0xC04C}, {0xC04D}, {0xC053}, {0xC054},
};
constexpr ProductRange kIsKJ1xx[] = {
    {0x4304}, {0x430A, 0x430F}, {0x4311, 0x4315}, {0x4317}, {0x4319, 0x431F}, {0xA513}, {0xC059},
};
constexpr ProductRange kIssiVOR[] = {
    {0x4302, 0x4304}, {0x430A, 0x430F}, {0x4311, 0x4315}, {0x4317}, {0x4319}, {0x431A}, {0x43FE}, {0x43FF},
    {0xA513},
};
constexpr ProductRange kIsOstrel[] = {
    {0x0413, 0x0416}, {0x0717}, {0x0718},
};
constexpr ProductRange kIsChimehallOrThalor[] = {
    {0x0410}, {0xAF08}, {0xAF0A, 0xAF0D},
};
constexpr ProductRange kIsConexant[] = {
    {0xC00E}, {0xC00F}, {0xC015, 0xC020}, {0xC022, 0xC029}, {0xC02F}, {0xC032, 0xC03A}, {0xC03C, 0xC03F},
    {0xC04A, 0xC050}, {0xC052, 0xC059},
};
// clang-format on

} // namespace

// clang-format off
namespace DeviceTest {

bool IsRX640(int productId)                  { return isIn(kIsRX640, productId); }
bool IsConnectedDeviceSupport(int productId) { return isIn(kIsConnectedDeviceSupport, productId); }
bool isOTADfuEnabled(int productId)          { return isIn(kIsOTADfuEnabled, productId); }
bool IsLanguageDfuDependent(int productId)   { return isIn(kIsLanguageDfuDependent, productId) || isKJ1xx(productId); }
bool isKJ1xx(int productId)                  { return isIn(kIsKJ1xx, productId); }
bool issiVOR(int productId)                  { return isIn(kIssiVOR, productId); }
bool IsOstrel(int productId)                 { return isIn(kIsOstrel, productId); }
bool isChimehallOrThalor(int productId)      { return isIn(kIsChimehallOrThalor, productId); }
bool isConexant(int productId)               { return isIn(kIsConexant, productId); }

} // namespace DeviceTest
// clang-format on
