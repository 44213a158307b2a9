#pragma once

#include "Api/Devices/IDeviceUsage.h"
#include "DeviceManager/HID/HidAccess.h"

#include <memory>
#include <vector>

class ICapabilities;
class IDeviceAttributes;

/// Converts a result of the HID access layer into a result of the device model.
DMResult toDMResult(HIDAL_res result);

/// One report buffer of one kind, with a list of usages to read from it or write into it. `DeviceAttributes`
/// makes it.
class DeviceUsage : public IDeviceUsage {
public:
    DeviceUsage(IDeviceAttributes& attributes, ReportType type, std::shared_ptr<HIDAL_Parser> parser,
                int delayTime);

    void Release() override { delete this; }

    DMResult AddUsage(const Usage& usage) override;
    DMResult AddUsage(uint16_t page, uint16_t usage) override;
    DMResult AddUsage(uint16_t page, uint16_t usage, unsigned long value) override;
    const Usage* FindUsage(uint16_t usage) override;

    DMResult SetUsage() override;
    DMResult SetOutputUsage(const Usage& usage) override;
    DMResult SetOutputUsage(uint16_t page, uint16_t usage) override;
    DMResult SetOutputUsage(uint16_t page, uint16_t usage, unsigned long value) override;
    DMResult SetOutputUsage(unsigned char reportId, uint16_t page, uint16_t usage,
                            unsigned long value) override;
    DMResult SetValue(int value) override;
    DMResult SetValue(const Usage& usage) override;
    DMResult SetOutputValue(const Usage& usage) override;
    DMResult SetOutputValue(uint16_t page, uint16_t usage) override;
    DMResult SetOutputValue(uint16_t page, uint16_t usage, unsigned long value) override;

    DMResult GetReportID(uint16_t page, uint16_t usage, unsigned char& id) override;
    DMResult GetReportID(uint16_t usage, unsigned char& id) override;
    unsigned GetMaxUsageListLength(uint16_t page) override;
    DMResult GetUsages(uint16_t page, USAGE* usages, unsigned& count) override;
    DMResult GetUsages(uint16_t page, USAGE* usages, unsigned& count, const uint8_t* report,
                       int length) override;
    DMResult GetUsage() override;
    uint32_t GetValue() override;
    DMResult GetValue(uint16_t page, uint16_t usage, unsigned& value) override;
    DMResult GetValue(uint16_t page, uint16_t usage, uint8_t* report, int length, unsigned& value) override;
    DMResult GetValueArray(uint8_t* out, uint16_t length) override;
    DMResult GetValueArray(uint16_t page, uint16_t usage, uint8_t* out, uint16_t length) override;
    uint32_t GetValueArraySize() override;
    uint32_t GetValueArraySize(uint16_t page, uint16_t usage) override;
    DMResult GetData(uint16_t page, uint16_t usage, unsigned& value) override;
    DMResult GetData(uint16_t page, uint16_t usage, const uint8_t* report, int length,
                     unsigned& value) override;
    DMResult GetMakeList(USAGE* previous, USAGE* current, USAGE* make, int length) override;
    DMResult GetBreakList(USAGE* previous, USAGE* current, USAGE* brk, int length) override;
    DMResult GetMakeBreakList(USAGE* previous, USAGE* current, USAGE* make, USAGE* brk,
                              unsigned length) override;

    DMResult WriteReport() override;
    DMResult WriteReport(const uint8_t* report, int length) override;
    DMResult WriteReportRaw(const uint8_t* report, int length) override;
    DMResult WriteReportCT(const uint8_t* report, int length) override;
    DMResult WriteReportWithDelay() override;
    DMResult GetReport(uint8_t** report, uint32_t* length) override;
    DMResult ReadFeature(uint8_t* report, int length) override;
    DMResult ReadFeature() override;
    DMResult ReadInput(uint8_t* report, int length) override;
    DMResult ReadInput() override;

private:
    using Write = HIDAL_res (*)(HIDAL_Device*, const uint8_t*, int32_t);
    using Read = HIDAL_res (*)(HIDAL_Device*, uint8_t*, int32_t);

    /// Gives the buffer the report id of the first listed usage, once.
    DMResult prepare();
    /// Prepares the buffer for an operation that changes it.
    DMResult prepareForChange();
    DMResult change(const Usage& usage);
    DMResult write(Write feature, Write output, const uint8_t* report, int length);
    DMResult read(Read operation, uint8_t* report, int length);
    int length() const { return static_cast<int>(m_report.size()); }
    const ICapabilities* capabilities() const;
    /// Calls `answer` with the report id and the data index of a usage. Returns false when reports of this
    /// kind lack the usage.
    template <typename Answer>
    bool describe(uint16_t page, uint16_t usage, Answer answer) const;
    HIDAL_Device* device() const; ///< null when it is closed

    IDeviceAttributes& m_attributes;
    const ReportType m_type;
    const std::shared_ptr<HIDAL_Parser> m_parser;
    const int m_delayTime;
    std::vector<uint8_t> m_report;
    std::vector<Usage> m_usages;
    bool m_prepared = false;
};
