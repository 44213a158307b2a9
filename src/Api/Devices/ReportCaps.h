#pragma once

#include <cstdint>

/// What a device's reports can carry, according to its report descriptor (see `hid_parser`).

/// The usage pages on which devices speak with the product.
constexpr uint16_t kVendorPage = 0xFFA0; ///< the first generation
constexpr uint16_t kSecondGenerationPage = 0xFFA2;

enum ReportType : int32_t {
    ReportTypeInput = 0,
    ReportTypeOutput = 1,
    ReportTypeFeature = 2,
};

/// The top-level collection of the device. The byte lengths count the report id byte.
struct DeviceCaps {
    uint16_t UsagePage = 0;
    uint16_t Usage = 0;
    uint16_t InputReportByteLength = 0;
    uint16_t NumberInputButtonCaps = 0;
    uint16_t NumberInputValueCaps = 0;
    uint16_t NumberInputDataIndices = 0;
    uint16_t OutputReportByteLength = 0;
    uint16_t NumberOutputButtonCaps = 0;
    uint16_t NumberOutputValueCaps = 0;
    uint16_t NumberOutputDataIndices = 0;
    uint16_t FeatureReportByteLength = 0;
    uint16_t NumberFeatureButtonCaps = 0;
    uint16_t NumberFeatureValueCaps = 0;
    uint16_t NumberFeatureDataIndices = 0;
};

/// A one-bit usage, or a range of them; a range carries its lowest usage.
struct ButtonCap {
    uint16_t UsagePage = 0;
    uint8_t ReportID = 0;
    uint8_t IsAlias = 0;
    uint16_t BitField = 0;
    uint16_t LinkCollection = 0;
    uint16_t LinkUsagePage = 0;
    uint16_t LinkUsage = 0;
    uint8_t IsRange = 0;
    uint8_t IsStringRange = 0;
    uint8_t IsDesignatorRange = 0;
    uint8_t IsAbsolute = 0;
    uint16_t Usage = 0;
    uint16_t DataIndex = 0;
};

/// A usage of several bits, or a range of them. The limits are the descriptor's unsigned numbers.
struct ValueCap {
    uint16_t UsagePage = 0;
    uint8_t ReportID = 0;
    uint8_t IsAlias = 0;
    uint16_t BitField = 0;
    uint16_t LinkCollection = 0;
    uint16_t LinkUsagePage = 0;
    uint16_t LinkUsage = 0;
    uint8_t IsRange = 0;
    uint8_t IsStringRange = 0;
    uint8_t IsDesignatorRange = 0;
    uint8_t IsAbsolute = 0;
    uint8_t HasNull = 0;
    uint16_t BitSize = 0;
    uint16_t ReportCount = 0;
    uint32_t UnitsExp = 0;
    uint32_t Units = 0;
    uint32_t LogicalMin = 0;
    uint32_t LogicalMax = 0;
    uint32_t PhysicalMin = 0;
    uint32_t PhysicalMax = 0;
    union {
        struct { // IsRange is 1
            uint16_t UsageMin;
            uint16_t UsageMax;
            uint16_t StringMin;
            uint16_t StringMax;
            uint16_t DesignatorMin;
            uint16_t DesignatorMax;
            uint16_t DataIndexMin;
            uint16_t DataIndexMax;
        };
        struct { // IsRange is 0
            uint16_t Usage;
            uint16_t StringIndex;
            uint16_t DesignatorIndex;
            uint16_t DataIndex;
        };
    };

    ValueCap()
        : UsageMin(0), UsageMax(0), StringMin(0), StringMax(0), DesignatorMin(0), DesignatorMax(0),
          DataIndexMin(0), DataIndexMax(0) {}
};
