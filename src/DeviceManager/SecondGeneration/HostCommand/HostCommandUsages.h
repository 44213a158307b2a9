#pragma once

#include "DeviceManager/Common/FeatureUsages.h"
#include "DeviceManager/Common/VendorReports.h"

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

class OutputReports;

/// The usages of kSecondGenerationPage of one device, as its host command reads and writes them. The device
/// outlives the object. All operations may be called from any thread, also from the report thread, and none
/// throws. An output parameter is written on success only.
///
/// All host commands of a device share what its output reports hold. A button stays set in later reports
/// until it is cleared; a value is sent once, together with the buttons that are set.
class HostCommandUsages {
public:
    explicit HostCommandUsages(IDevice* device);

    /// Returns null when the device has no attributes.
    IDeviceAttributes* attributes() const { return m_attributes; }
    /// Logs an error when it returns false.
    bool hasAttributes() const;
    bool hasButton(uint16_t usage, ReportType kind) const;
    bool hasValue(uint16_t usage, ReportType kind) const;
    /// Whether the descriptor is known and has no such usage. An operation then uses its WQ accessor.
    bool lacksButton(uint16_t usage, ReportType kind) const {
        return m_attributes && !hasButton(usage, kind);
    }
    bool lacksValue(uint16_t usage, ReportType kind) const { return m_attributes && !hasValue(usage, kind); }
    const VendorReports& reports() const { return m_reports; }

    // These return DM_RESULT_FAIL without attributes, and DM_RESULT_NOT_SUPPORTED when no report has the
    // usage.
    DMResult getFeatureUsage(uint16_t usage, bool& on) const;
    DMResult setFeatureUsage(uint16_t usage, bool on) const;
    DMResult getFeatureValue(uint16_t usage, uint32_t& value) const;
    DMResult setFeatureValue(uint16_t usage, uint32_t value) const;
    DMResult getInputUsage(uint16_t usage, bool& on) const; ///< no such usage: DM_RESULT_USAGE_NOT_FOUND
    DMResult getInputValue(uint16_t usage, uint32_t& value) const;

    // These return DM_RESULT_NOT_FOUND when no output report has the usage. Buttons need the output report
    // buffers, and return DM_RESULT_FAIL without them.
    DMResult setOutputValue(uint16_t usage, int32_t value) const;
    DMResult setOutputUsage(uint16_t usage, bool on) const { return setOutputUsages({usage}, on); }
    /// The buttons must lie in one report. Returns DM_RESULT_ILLEGAL_ARGUMENT for an empty list.
    DMResult setOutputUsages(const std::vector<uint16_t>& usages, bool on) const;
    /// Writes what `change` makes of the feature value as the output value of the same usage, under the
    /// device's lock. Nothing is written when the read fails.
    DMResult changeOutputValue(uint16_t usage, const std::function<uint32_t(uint32_t)>& change) const;

    // These first look whether the device declares the usage in the fitting form, and return `missing` when
    // it does not. Without attributes they log an error and return DM_RESULT_FAIL.
    DMResult readButton(uint16_t usage, bool& on, DMResult missing = DM_RESULT_NOT_SUPPORTED) const;
    DMResult writeButton(uint16_t usage, bool on, DMResult missing = DM_RESULT_NOT_SUPPORTED) const;
    DMResult readValue(uint16_t usage, uint32_t& value) const;
    DMResult sendValue(uint16_t usage, int32_t value, DMResult missing = DM_RESULT_NOT_SUPPORTED) const;
    /// Sends 1 for on and 2 for off.
    DMResult sendSwitch(uint16_t usage, bool on) const { return sendValue(usage, on ? 1 : 2); }
    DMResult sendButton(uint16_t usage, bool on) const;

    /// The results of pressing an output button and of letting it go. When the press fails, nothing more is
    /// sent and both are that failure. No later report repeats the press.
    struct Pulse {
        DMResult pressed;
        DMResult released;
    };
    Pulse pulse(uint16_t usage, DMResult missing = DM_RESULT_NOT_SUPPORTED) const;

    /// Whether the device has this feature button and reports it as set.
    bool isSet(uint16_t usage) const;

    /// The buffers exist from the construction on. `cleanupOutputReportUsages` drops them, and also forgets
    /// which output buttons of the device are set.
    void initOutputReportBuffers();
    void cleanupOutputReportUsages();

private:
    DMResult check(bool declared, DMResult missing = DM_RESULT_NOT_SUPPORTED) const;
    DMResult writeButtons(const std::vector<uint16_t>& usages, bool on, bool keep) const;
    DMResult writeOutput(uint16_t usage, bool keep,
                         const std::function<DMResult(IDeviceUsage&)>& change) const;

    IDeviceAttributes* const m_attributes;
    const FeatureUsages m_features;
    const VendorReports m_reports;
    const std::shared_ptr<OutputReports> m_outputReports;
    std::atomic<bool> m_hasBuffers = false;
};
