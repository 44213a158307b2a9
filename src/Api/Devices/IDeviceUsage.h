#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/IDisposable.h"

#include <cstdint>

using USAGE = uint16_t;

struct Usage {
    uint16_t UsagePage = 0;
    uint16_t Usage = 0;
    /// For a button it tells whether the button is set or cleared. For a value its low 32 bits are written.
    uint64_t value = 0;
};

/// Reports of one kind (input, output or feature) of one device, in terms of HID usages: it keeps a report
/// buffer and a list of usages. Made by `IDeviceAttributes::GetDeviceUsage`, for one exchange or a few, for
/// one thread at a time; whoever asked for it ends it with `Release`, before the device goes.
///
/// The first usage of the list decides which report id the buffer is for, once and for all. Every `report`
/// has its id in the first byte. An operation fails when the device does not answer or has no fitting report.
/// It returns DM_RESULT_USAGE_NOT_FOUND when no report of this kind carries the first usage.
class IDeviceUsage : public IDisposable {
public:
    virtual DMResult AddUsage(const Usage& usage) = 0;
    virtual DMResult AddUsage(uint16_t page, uint16_t usage) = 0;
    virtual DMResult AddUsage(uint16_t page, uint16_t usage, unsigned long value) = 0;
    /// Returns the first record of this usage in the list, on any page, or null when there is none.
    virtual const Usage* FindUsage(uint16_t usage) = 0;

    /// The `Set…` operations change only the buffer; a `WriteReport…` operation sends it. `SetUsage` applies
    /// every listed usage, in order.
    virtual DMResult SetUsage() = 0;
    virtual DMResult SetOutputUsage(const Usage& usage) = 0;
    virtual DMResult SetOutputUsage(uint16_t page, uint16_t usage) = 0; ///< clears the usage
    virtual DMResult SetOutputUsage(uint16_t page, uint16_t usage, unsigned long value) = 0;
    /// Sets the usage. A buffer that has no report id yet is first initialised for `reportId`.
    virtual DMResult SetOutputUsage(unsigned char reportId, uint16_t page, uint16_t usage,
                                    unsigned long value) = 0;
    virtual DMResult SetValue(int value) = 0; ///< of the first listed usage
    virtual DMResult SetValue(const Usage& usage) = 0;
    virtual DMResult SetOutputValue(const Usage& usage) = 0;
    virtual DMResult SetOutputValue(uint16_t page, uint16_t usage) = 0;
    virtual DMResult SetOutputValue(uint16_t page, uint16_t usage, unsigned long value) = 0;

    /// Returns DM_RESULT_NOT_FOUND when no report of this kind carries the usage. The form without a page
    /// uses `kVendorPage`.
    virtual DMResult GetReportID(uint16_t page, uint16_t usage, unsigned char& id) = 0;
    virtual DMResult GetReportID(uint16_t usage, unsigned char& id) = 0;

    /// `GetUsages` lists the buttons of a page that are on. `count` is the room in `usages` on entry, and the
    /// number found on return.
    virtual unsigned GetMaxUsageListLength(uint16_t page) = 0;
    virtual DMResult GetUsages(uint16_t page, USAGE* usages, unsigned& count) = 0;
    virtual DMResult GetUsages(uint16_t page, USAGE* usages, unsigned& count, const uint8_t* report,
                               int length) = 0;
    /// Sets the value of every listed usage to 1 or 0 from the buffer; read it with `FindUsage`.
    virtual DMResult GetUsage() = 0;

    virtual uint32_t GetValue() = 0; ///< of the first listed usage; 0 on failure
    virtual DMResult GetValue(uint16_t page, uint16_t usage, unsigned& value) = 0;
    virtual DMResult GetValue(uint16_t page, uint16_t usage, uint8_t* report, int length,
                              unsigned& value) = 0;
    virtual DMResult GetValueArray(uint8_t* out, uint16_t length) = 0;
    virtual DMResult GetValueArray(uint16_t page, uint16_t usage, uint8_t* out, uint16_t length) = 0;
    virtual uint32_t GetValueArraySize() = 0;
    virtual uint32_t GetValueArraySize(uint16_t page, uint16_t usage) = 0;
    virtual DMResult GetData(uint16_t page, uint16_t usage, unsigned& value) = 0;
    virtual DMResult GetData(uint16_t page, uint16_t usage, const uint8_t* report, int length,
                             unsigned& value) = 0;

    /// These compare two usage lists, and write the usages that went on to `make` and those that went off to
    /// `brk`. Every list has `length` entries and ends at its first 0.
    virtual DMResult GetMakeList(USAGE* previous, USAGE* current, USAGE* make, int length) = 0;
    virtual DMResult GetBreakList(USAGE* previous, USAGE* current, USAGE* brk, int length) = 0;
    virtual DMResult GetMakeBreakList(USAGE* previous, USAGE* current, USAGE* make, USAGE* brk,
                                      unsigned length) = 0;

    /// Only output and feature reports can be written. The overloads with a `report` argument send the
    /// caller's bytes instead of the buffer.
    virtual DMResult WriteReport() = 0;
    virtual DMResult WriteReport(const uint8_t* report, int length) = 0;
    virtual DMResult WriteReportRaw(const uint8_t* report, int length) = 0;
    virtual DMResult WriteReportCT(const uint8_t* report, int length) = 0; ///< output by control transfer
    /// Writes the buffer and then pauses for the device's delay (`IDeviceAttributes::GetDelayTime`), whatever
    /// the result.
    virtual DMResult WriteReportWithDelay() = 0;

    /// Returns the prepared buffer, which this object owns.
    virtual DMResult GetReport(uint8_t** report, uint32_t* length) = 0;

    /// These ask the device for a report, and write it into the caller's memory or into the buffer.
    virtual DMResult ReadFeature(uint8_t* report, int length) = 0;
    virtual DMResult ReadFeature() = 0;
    /// These wait 100 ms and then give the latest report that the device has sent, or zeros when none has
    /// come yet. Only a PNX bootloader is asked for it.
    virtual DMResult ReadInput(uint8_t* report, int length) = 0;
    virtual DMResult ReadInput() = 0;
};
