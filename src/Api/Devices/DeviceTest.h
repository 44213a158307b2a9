#pragma once

/// What products can do or are, by product id.
namespace DeviceTest {

bool IsRX640(int productId);                  ///< a USB Bluetooth adapter
bool IsConnectedDeviceSupport(int productId); ///< reports the devices connected behind it
bool isOTADfuEnabled(int productId);          ///< updates the headset's firmware over the air
bool IsLanguageDfuDependent(int productId);   ///< a firmware update also needs an update of the voice prompts
bool isKJ1xx(int productId);                  ///< a series of corded USB headsets
bool issiVOR(int productId);                  ///< a corded family related to the KJ1xx series
bool IsOstrel(int productId);
bool isChimehallOrThalor(int productId);
bool isConexant(int productId); ///< has a Conexant audio chip

} // namespace DeviceTest
