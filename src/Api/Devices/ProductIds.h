#pragma once

#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/ProductRange.h"

#include <cstdint>

/// The product ids that the code treats specially. Which classes drive a product is not here but in
/// Resources/CorvexDevices.xml, and what only firmware updates ask is in FirmwareProducts.h. Include both
/// headers from source files where you can, so that a new id rebuilds little.

// clang-format off

/// Vendor ids that only bootloaders show. Those of working devices are in IDeviceManager.h.
constexpr eVendorID kPnxVendorId             = 0x04CC;
constexpr eVendorID kVenloBootloaderVendorId = 0x0D9A;

/// Single products, of kCorvexVendorId unless a comment names another vendor.
namespace ProductId {

constexpr eProductID kChimehall         = 0x0410; ///< both of its interfaces have this id
constexpr eProductID kThalor            = 0xAF0A; ///< also the entry for a Chimehall's second-generation interface
constexpr eProductID kVideoDevice       = 0x3001; ///< of kOrvanecomVendorId
constexpr eProductID kDellHeadset       = 0xA511; ///< of kDellVendorId; served whatever usages it declares
constexpr eProductID kWithoutDfu        = 0xC003; ///< its firmware cannot be updated
constexpr eProductID kCsrBootloader     = 0x00FF;
constexpr eProductID kHidCsrBootloader  = 0xFFFE;
constexpr eProductID kTavikBootloader   = 0xAD02;
constexpr eProductID kMirrowBootloader  = 0xFF75;
constexpr eProductID kCardamoBootloader = 0xAEFF;
constexpr eProductID kPnxBootloader     = 0xACED; ///< of kPnxVendorId
constexpr eProductID kVenloBootloader   = 0x005D; ///< of kVenloBootloaderVendorId

} // namespace ProductId

/// Sets of products, for `isIn`. A set answers one question: two sets with the same or nearly the same ids are
/// kept apart on purpose.
namespace ProductSet {

// ---- Families and series

constexpr ProductRange kGorvath[] = {{0x0411, 0x0412}};
constexpr ProductRange kOstrel[] = {{0x0413, 0x0416}, {0x0717}, {0x0718}};
constexpr ProductRange kVt6[] = {{0x0417, 0x0418}};
constexpr ProductRange kOrrin[] = {{0xAB01, 0xAB02}, {0xAB11, 0xAB12}};
constexpr ProductRange kMarivo[] = {{0xAC01}, {0xAC11}, {0xAC20, 0xAC22}, {0xAC24, 0xAC26}, {0xAC29, 0xAC2B}};
constexpr ProductRange kChimehallOrThalor[] = {{0x0410}, {0xAF08}, {0xAF0A, 0xAF0D}};

/// The part of kOstrel that the call manager treats as Ostrel devices.
constexpr ProductRange kOstrelCallHandling[] = {{0x0413, 0x0416}};

/// The bases of kMarivo that may carry a Kip headset. The tray shows their own name, whichever headset they have.
constexpr ProductRange kNaiadra[] = {{0xAC20, 0xAC22}, {0xAC24, 0xAC26}, {0xAC29, 0xAC2B}};

/// A series of Bluetooth headsets whose module keeps the mute reminder under a key of its own.
constexpr ProductRange kJ4XX[] = {{0x010A, 0x010D}, {0x0124, 0x0125}, {0x0129, 0x012A}, {0x0139, 0x013C}};

/// A series of USB Bluetooth adapters.
constexpr ProductRange kRX640[] = {{0x02ED, 0x02EF}, {0x02F6}, {0x02F7}, {0x02FA, 0x02FC}, {0x8201, 0x8203}};

/// A series of corded USB headsets.
constexpr ProductRange kKJ1xx[] = {
    {0x4304}, {0x430A, 0x430F}, {0x4311, 0x4315}, {0x4317}, {0x4319, 0x431F}, {0xA513}, {0xC059},
};

/// A corded family related to kKJ1xx.
constexpr ProductRange kSiVOR[] = {
    {0x4302, 0x4304}, {0x430A, 0x430F}, {0x4311, 0x4315}, {0x4317}, {0x4319}, {0x431A}, {0x43FE}, {0x43FF},
    {0xA513},
};

/// They have a Conexant audio chip.
constexpr ProductRange kConexant[] = {
    {0xC00E}, {0xC00F}, {0xC015, 0xC020}, {0xC022, 0xC029}, {0xC02F}, {0xC032, 0xC03A}, {0xC03C, 0xC03F},
    {0xC04A, 0xC050}, {0xC052, 0xC059},
};

// ---- What products are and do

constexpr ProductRange kBluetoothAdapters[] = {
    {0x02E6, 0x02EF}, {0x02F2, 0x02F7}, {0x02FA, 0x02FC}, {0x8201, 0x8203},
};

constexpr ProductRange kBluetoothHeadsets[] = {
    {0x0006}, {0x0100, 0x0101}, {0x0104}, {0x0106, 0x0109}, {0x010E}, {0x0113, 0x0115}, {0x0122, 0x0123},
    {0xCA03},
};

constexpr ProductRange kAgentAudioProcessors[] = {{0x4302, 0x4303}};

/// First-generation products whose host command reports FEATURE_TYPE_DONGLE.
constexpr ProductRange kDongles[] = {{0xAB01, 0xAB02}, {0xAB11, 0xAB12}};

/// They count as corded whatever they report.
constexpr ProductRange kAlwaysCorded[] = {{0xAA00, 0xAA15}, {0xAA18, 0xAA1B}, {0xC034}};

/// They report the devices connected behind them.
constexpr ProductRange kReportConnectedDevices[] = {
    {0x0127}, {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0146}, {0x0147}, {0x014D}, {0x014E}, {0x0151},
    {0x0152}, {0x0154}, {0x0156, 0x016D}, {0xA511}, {0xA512}, {0xB01A},
};

/// The device manager does not serve them.
constexpr ProductRange kUnsupported[] = {{0x0620}, {0x4254}, {0xAE00}, {0xC030}, {0xDA45}};

/// The device manager keeps a handle of its own open on them.
constexpr ProductRange kMustStayOpen[] = {{0x4303}, {0xAD02, 0xAD03}, {0xAD05}};

/// They ignore a registration that arrives while they are starting up, so it is sent a second time.
constexpr ProductRange kNeedSecondRegistration[] = {{0xAE01, 0xAE02}, {0xAE04}, {0xAE11}};

/// They are reset when the computer wakes.
constexpr ProductRange kResetAfterSleep[] = {{0xCA00, 0xCA01}};

/// They bring the audio link up by themselves.
constexpr ProductRange kA2DPAdapters[] = {{0x0413, 0x0414}};

/// Their mute button also unmutes the computer's microphone.
constexpr ProductRange kUnmuteComputerMicrophone[] = {
    {0x010A, 0x010D}, {0x0124, 0x0125}, {0x0129, 0x012A}, {0x0139, 0x013C}, {0x0417, 0x0418},
};

/// They cannot be set to a mute alert that the voice triggers.
constexpr ProductRange kWithoutVoiceMuteAlert[] = {{0xAF00, 0xAF0E}};

/// Their volumes are off or low, and take the standard level as low.
constexpr ProductRange kWithoutStandardVolume[] = {
    {0x0413, 0x0418}, {0x0717, 0x0718}, {0x0C14, 0x0C15},
};

/// They are not asked for a model id; the cloud gets their product id instead.
constexpr ProductRange kModelIsProduct[] = {
    {0x0127}, {0x02F6, 0x02F7}, {0x02FA, 0x02FC}, {0x4302, 0x4303}, {0x8201, 0x8203}, {0xA511}, {0xAE02},
    {0xAF00, 0xAF0E},
};

// ---- The tray

/// Adapters that stay attached without their headset.
constexpr ProductRange kAttachedWithoutHeadset[] = {{0x0413, 0x0418}};

/// The bases that go with the first of a headset's two model names, and those whose models end with "-M".
constexpr ProductRange kBasesOfFirstModel[] = {{0xAC01}, {0xAC11}};
constexpr ProductRange kBasesOfModelM[] = {{0xAB11}, {0xAC11}};

// ---- Batteries

constexpr ProductRange kReportBatteryInformation[] = {
    {0x0117, 0x0119}, {0x011E, 0x0121}, {0x0127}, {0x012E}, {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143},
    {0x0146, 0x0147}, {0x014B}, {0x014D, 0x014E}, {0x0151, 0x0152}, {0x0154, 0x016D}, {0x0413, 0x0418},
    {0xA511, 0xA512}, {0xB01A},
};

/// Their battery data counts as coming from the device's battery information (`btFromInfo`), although their
/// full talk time is not known.
constexpr ProductRange kBatteryFromInformation[] = {{0x015C, 0x0161}, {0x0163, 0x0166}, {0x016D}};

/// Their battery level counts in steps of 50 percent.
constexpr ProductRange kThreeBatteryLevels[] = {{0x0417, 0x0418}};

constexpr ProductRange kNoBatteryToShow[] = {{0x0160, 0x0161}};

// ---- What devices tell of firmware updates, and their bootloaders

/// They update the headset's firmware over the air.
constexpr ProductRange kOTADfu[] = {
    {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0146}, {0x0147}, {0x014D}, {0x014E}, {0x0151}, {0x0152},
    {0x0154}, {0x0156, 0x0159}, {0x015C, 0x016D}, {0xA512}, {0xB01A},
};

/// A firmware update also needs an update of the voice prompts, as it does for kKJ1xx.
constexpr ProductRange kLanguageDfuDependent[] = {
    {0x0106, 0x010D}, {0x0113, 0x0115}, {0x011A, 0x011D}, {0x0122, 0x0125}, {0x0127}, {0x0129}, {0x012A},
    {0x0130}, {0x0132, 0x0135}, {0x0137, 0x013C}, {0x0140, 0x0143}, {0x0146}, {0x0147}, {0x014B, 0x014E},
    {0x0151}, {0x0152}, {0x0154, 0x016D}, {0xA511, 0xA513}, {0xAB03, 0xAB05}, {0xAC20, 0xAC22},
    {0xAC24, 0xAC2B}, {0xACFE}, {0xACFF}, {0xB01A}, {0xC04C}, {0xC04D}, {0xC053}, {0xC054},
};

/// The part of kOstrel that supports FEATURE_TYPE_BT_DFU.
constexpr ProductRange kOstrelBluetoothDfu[] = {{0x0413, 0x0416}};

/// They keep some settings in their Bluetooth module, where only its update handler reaches them.
constexpr ProductRange kBluetoothModuleSettings[] = {
    {0x0106, 0x010D}, {0x0113, 0x0115}, {0x0122, 0x0125}, {0x0129, 0x012A}, {0x0139, 0x013C},
};

/// The parts of kBluetoothModuleSettings beside kJ4XX, named for a setting that only they have.
constexpr ProductRange kModuleWithPhoneNumber[] = {{0x0106, 0x0109}};
constexpr ProductRange kModuleWithVoiceAnswer[] = {{0x0113, 0x0115}, {0x0122, 0x0123}};

/// They keep their id in the bootloader, where they show only the consumer page.
constexpr ProductRange kKtl[] = {{0xC02F}, {0xC034}, {0xC03C}};

} // namespace ProductSet

/// How long products talk with a full battery.
struct FullTalkTime {
    ProductRange products;
    int minutes;
};
constexpr FullTalkTime kFullTalkTimes[] = {
    {{0x0158},           270},
    {{0x0106, 0x0109},   360},
    {{0x0117, 0x0119},   360},
    {{0x011E, 0x0121},   360},
    {{0x012E},           360},
    {{0x0140, 0x0143},   360},
    {{0x0113, 0x0115},   420},
    {{0x0122, 0x0123},   420},
    {{0x0130},           420},
    {{0x0132, 0x0135},   420},
    {{0x0146},           540},
    {{0x0152},           540},
    {{0x0159},           540},
    {{0x014D, 0x014E},   720},
    {{0x0154},           720},
    {{0x0156, 0x0157},   720},
    {{0x0162},           720},
    {{0xA512},           720},
    {{0xB01A},           720},
    {{0x0127},           886},
    {{0x0151},           886},
    {{0xA511},           886},
    {{0x0167, 0x016C},  1080},
    {{0x0147},          1320},
    {{0x014B},          1980},
    {{0x0155},          1980},
    {{0x015A, 0x015B},  1980},
};
// clang-format on
