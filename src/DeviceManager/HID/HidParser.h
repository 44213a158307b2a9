#pragma once

#include "Api/Devices/ReportCaps.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

struct hid_main_item;
struct hid_report_id;

/// One short item of a report descriptor.
struct hid_item {
    uint8_t type = 0; ///< 0 main, 1 global, 2 local, 3 reserved
    uint8_t tag = 0;
    std::vector<uint8_t> data;
    uint32_t value = 0; ///< the data as an unsigned little-endian number
};

/// One usage, or one range of usages, of a main item.
struct hid_usage {
    uint8_t minimum = 0; ///< the usage itself when it is no range
    uint8_t maximum = 0;
    uint16_t dataIndexMinimum = 0;
    uint16_t dataIndexMaximum = 0;
    bool isRange = false;

    bool holds(uint32_t usage) const;
    bool holdsDataIndex(uint16_t index) const;
};

/// The device controls that a USB HID report descriptor declares, and access to them in report buffers.
///
/// Every report buffer holds the report id in its first byte and the data after it. Bit positions count from
/// the first data byte, least significant bit first. What lies outside the buffer given is never touched:
/// such an operation fails.
///
/// Devices and their settings rely on these limits: a usage is 8 bits wide, collections are followed two
/// levels deep, Push and Pop change nothing, numbers are unsigned and at most 32 bits wide.
///
/// Parse once, then read: any number of threads may query a parsed object. Copies share what was parsed.
class hid_parser {
public:
    /// The main tags that the operations with a `mainTag` take.
    enum MainTag : uint8_t { Input = 8, Output = 9, Collection = 10, Feature = 11, EndCollection = 12 };

    hid_parser() = default;
    hid_parser(const hid_parser&) = default;
    hid_parser& operator=(const hid_parser&) = default;
    virtual ~hid_parser() = default;

    /// Returns false when the descriptor is broken or has no collection on the primary usage page. When
    /// `primaryUsagePage` is 0, the page of the descriptor's first Usage Page item is used.
    bool parse(const uint8_t* descriptor, uint32_t length, uint16_t primaryUsagePage);
    void copy(const hid_parser& other) { *this = other; }
    /// For a device whose buttons lie directly in a collection of another page. As a rule the lists of usages
    /// hold what lies below a collection of the asked page, and a report belongs to the page of its first
    /// item. From now on the lists also hold items whose own page is the asked one, and a report belongs to
    /// its collection's page.
    void mixPages() { m_hasMixedPages = true; }

    /// The first usage page that the descriptor names.
    bool getPrimaryUsagePage(uint16_t& page) const;
    bool getDeviceCaps(DeviceCaps* caps) const;
    bool getDeviceButtonCaps(ReportType type, std::vector<ButtonCap>& caps) const;
    bool getDeviceValueCaps(ReportType type, std::vector<ValueCap>& caps) const;
    /// Stores the size in bytes of the report of that id and kind, without the id byte.
    bool getReportBufferSize(uint8_t reportId, uint8_t mainTag, uint32_t& size) const;
    bool getUsagePageToThatBelongsReportWithId(uint8_t reportId, uint16_t& page) const;

    bool getData(ReportType type, uint16_t dataIndex, uint32_t& value, const uint8_t* report,
                 uint32_t length) const;
    /// Sets or clears the one bit at the data index's position.
    bool setData(ReportType type, uint16_t dataIndex, uint32_t bit, uint8_t* report, uint32_t length) const;
    bool getValue(ReportType type, uint16_t usagePage, uint16_t usage, uint32_t& value, const uint8_t* report,
                  uint32_t length) const;
    /// Also writes the report id into the first byte when that is 0. Returns false for a number that the
    /// field cannot hold.
    bool setValue(ReportType type, uint16_t usagePage, uint16_t usage, uint32_t value, uint8_t* report,
                  uint32_t length) const;
    bool getValueArraySize(uint32_t& size, ReportType type, uint16_t usagePage, uint16_t usage) const;
    bool getValueArray(ReportType type, uint16_t usagePage, uint16_t usage, uint8_t* out, uint16_t outLength,
                       const uint8_t* report, uint32_t length) const;
    /// Lists the one-bit usages that are on. `count` is the capacity of `usages` on entry, and the number
    /// written on return.
    bool getUsages(ReportType type, uint16_t usagePage, uint16_t usages[], uint32_t& count,
                   const uint8_t* report, uint32_t length) const;
    /// Both always return true. A usage that cannot be written is skipped.
    bool setUsages(ReportType type, uint16_t usagePage, const uint16_t usages[], uint32_t number,
                   uint8_t* report, uint32_t length) const;
    bool unsetUsages(ReportType type, uint16_t usagePage, const uint16_t usages[], uint32_t number,
                     uint8_t* report, uint32_t length) const;
    uint32_t getMaxUsageListLen(ReportType type, uint16_t usagePage) const;
    uint32_t getMaxDataIndex(ReportType type) const;

    /// These three find a single usage by its number, and a range only by its lowest usage.
    bool getReportId(uint32_t usagePage, uint8_t usage, uint8_t& reportId) const;
    bool getUsageReportType(uint32_t usagePage, uint8_t usage, uint8_t reportId, uint8_t& mainTag) const;
    bool getUsageOffsetAndSize(uint32_t usagePage, uint8_t usage, uint8_t reportId, uint8_t mainTag,
                               uint32_t& bitOffset, uint32_t& size) const;

    /// Lists every item on standard output.
    void dump() const;

private:
    using MainItemRecord = std::shared_ptr<hid_main_item>;
    struct Field {
        const hid_main_item* item = nullptr;
        const hid_usage* usage = nullptr;
    };

    void tokenize(const uint8_t* descriptor, uint32_t length);
    bool buildMainItems();
    void linkCollections();
    void fillReports();
    bool doGetDeviceCaps(uint16_t primaryUsagePage);
    void collectCaps(ReportType type);
    bool isItemCollectionBelongsToDevCapsCollection(const hid_main_item& item) const;
    uint32_t getMaxBufferSize(uint8_t mainTag) const;

    Field getMainItem(uint8_t mainTag, uint16_t dataIndex) const;
    Field getMainItem(uint8_t mainTag, uint16_t usagePage, uint16_t usage) const;
    static const hid_usage* startsEntry(const hid_main_item& item, uint8_t usage);
    static uint64_t getUsageBufferOffset(const Field& field);
    static bool readField(const Field& field, uint32_t& value, const uint8_t* report, uint32_t length);
    static void writeInRange(const Field& range, uint16_t usage, uint32_t bit, uint8_t* report,
                             uint32_t length);
    void writeUsages(ReportType type, uint16_t usagePage, const uint16_t usages[], uint32_t number,
                     uint32_t bit, uint8_t* report, uint32_t length) const;
    template <typename Visitor>
    void forEachButtonItem(ReportType type, uint16_t usagePage, Visitor visit) const;

    std::map<uint8_t, std::shared_ptr<hid_report_id>> m_reports;
    std::vector<hid_item> m_items;
    std::vector<MainItemRecord> m_mainItems;
    std::vector<const hid_main_item*> m_topLevelCollections; ///< while parsing only
    DeviceCaps m_deviceCaps;
    uint16_t m_primaryUsagePage = kVendorPage;
    bool m_hasMixedPages = false;
    std::vector<ButtonCap> m_buttonCaps[3];
    std::vector<ValueCap> m_valueCaps[3];
};

/// Kinds of one-bit controls, by the flags and limits of their main item.
bool isOnOffControl(uint32_t flags, uint32_t logicalMinimum, uint32_t logicalMaximum);
bool isOneShotControl(uint32_t flags, uint32_t logicalMinimum, uint32_t logicalMaximum);
bool isMomentaryControl(uint32_t flags, uint32_t logicalMinimum, uint32_t logicalMaximum);
bool isRetriggerControl(uint32_t flags, uint32_t logicalMinimum, uint32_t logicalMaximum);
