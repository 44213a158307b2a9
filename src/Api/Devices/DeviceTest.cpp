#include "Api/Devices/DeviceTest.h"

#include "Api/Devices/ProductIds.h"

// clang-format off
namespace DeviceTest {

bool IsRX640(int productId)                  { return isIn(ProductSet::kRX640, productId); }
bool IsConnectedDeviceSupport(int productId) { return isIn(ProductSet::kReportConnectedDevices, productId); }
bool isOTADfuEnabled(int productId)          { return isIn(ProductSet::kOTADfu, productId); }
bool IsLanguageDfuDependent(int productId)   { return isIn(ProductSet::kLanguageDfuDependent, productId) ||
                                                      isKJ1xx(productId); }
bool isKJ1xx(int productId)                  { return isIn(ProductSet::kKJ1xx, productId); }
bool issiVOR(int productId)                  { return isIn(ProductSet::kSiVOR, productId); }
bool IsOstrel(int productId)                 { return isIn(ProductSet::kOstrel, productId); }
bool isChimehallOrThalor(int productId)      { return isIn(ProductSet::kChimehallOrThalor, productId); }
bool isConexant(int productId)               { return isIn(ProductSet::kConexant, productId); }

} // namespace DeviceTest
// clang-format on
