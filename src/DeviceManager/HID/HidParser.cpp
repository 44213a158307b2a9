#include "DeviceManager/HID/HidParser.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

/// A main item with the state that was in force where it was declared.
struct hid_main_item {
    uint8_t tag = 0;
    uint32_t flags = 0;
    uint32_t usagePage = 0xFFFF;
    uint32_t logicalMinimum = 0;
    uint32_t logicalMaximum = 0;
    uint32_t physicalMinimum = 0;
    uint32_t physicalMaximum = 0;
    uint8_t unitExponent = 0;
    uint8_t unit = 0;
    uint32_t reportSize = 0; ///< bits of one field
    uint8_t reportId = 0;
    uint16_t reportCount = 0;

    /// String index of a single usage, lowest designator of a range.
    uint8_t slotA = 0;
    /// Designator index of a single usage, highest designator of a range.
    uint8_t slotB = 0;
    uint8_t stringMinimum = 0;
    uint8_t stringMaximum = 0;
    bool delimiter = false;
    std::vector<hid_usage> usages;

    const hid_main_item* parent = nullptr;
    const hid_report_id* report = nullptr;

    uint64_t bits() const { return uint64_t{reportCount} * reportSize; }
    uint16_t page() const { return static_cast<uint16_t>(usagePage); }
    uint16_t firstUsage() const { return usages.empty() ? 0 : usages.front().minimum; }
};

/// The reports of one id.
struct hid_report_id {
    std::vector<const hid_main_item*> items;

    uint32_t byteLength(uint8_t mainTag) const {
        uint64_t bits = 0;
        for (const hid_main_item* item : items)
            if (item->tag == mainTag) bits += item->bits();
        return static_cast<uint32_t>((bits + 7) / 8);
    }
};

namespace {

enum ItemType : uint8_t { MainItem = 0, GlobalItem = 1, LocalItem = 2 };

enum GlobalTag : uint8_t {
    UsagePage = 0,
    LogicalMinimum = 1,
    LogicalMaximum = 2,
    PhysicalMinimum = 3,
    PhysicalMaximum = 4,
    UnitExponent = 5,
    Unit = 6,
    ReportSize = 7,
    ReportId = 8,
    ReportCount = 9,
    Push = 10,
    Pop = 11,
};

enum LocalTag : uint8_t {
    Usage = 0,
    UsageMinimum = 1,
    UsageMaximum = 2,
    DesignatorIndex = 3,
    DesignatorMinimum = 4,
    DesignatorMaximum = 5,
    StringIndex = 7,
    StringMinimum = 8,
    StringMaximum = 9,
    Delimiter = 10,
};

constexpr uint32_t kNullState = 0x40;

constexpr bool hasReport(uint8_t mainTag) {
    return mainTag == hid_parser::Input || mainTag == hid_parser::Output || mainTag == hid_parser::Feature;
}

/// Returns 0, which no report item has, for an unknown type.
constexpr uint8_t mainTagOf(ReportType type) {
    switch (type) {
    case ReportTypeInput:
        return hid_parser::Input;
    case ReportTypeOutput:
        return hid_parser::Output;
    case ReportTypeFeature:
        return hid_parser::Feature;
    }
    return 0;
}

/// The operations that take a usage treat an unknown type as input.
constexpr uint8_t mainTagOrInput(ReportType type) {
    const uint8_t tag = mainTagOf(type);
    return tag == 0 ? static_cast<uint8_t>(hid_parser::Input) : tag;
}

bool setGlobal(hid_main_item& state, const hid_item& item) {
    switch (item.tag) {
    case UsagePage:
        state.usagePage = item.value;
        return true;
    case LogicalMinimum:
        state.logicalMinimum = item.value;
        return true;
    case LogicalMaximum:
        state.logicalMaximum = item.value;
        return true;
    case PhysicalMinimum:
        state.physicalMinimum = item.value;
        return true;
    case PhysicalMaximum:
        state.physicalMaximum = item.value;
        return true;
    case UnitExponent:
        state.unitExponent = static_cast<uint8_t>(item.value);
        return true;
    case Unit:
        state.unit = static_cast<uint8_t>(item.value);
        return true;
    case ReportSize:
        state.reportSize = item.value;
        return true;
    case ReportId:
        state.reportId = static_cast<uint8_t>(item.value);
        return true;
    case ReportCount:
        state.reportCount = static_cast<uint16_t>(item.value);
        return true;
    case Push:
    case Pop:
        return true;
    default:
        return false;
    }
}

/// Gives the usages of a main item their data indexes and pairs the ends of ranges.
class UsageReader {
public:
    void single(hid_main_item& owner, const hid_item& item) {
        hid_usage usage;
        usage.minimum = usage.maximum = usageOf(owner, item);
        if (hasReport(owner.tag))
            usage.dataIndexMinimum = usage.dataIndexMaximum = m_nextDataIndex[owner.tag]++;
        owner.usages.push_back(usage);
    }

    /// Takes a Usage Minimum or a Usage Maximum. The first of the two is kept until the second comes, even if
    /// that belongs to a later main item.
    void rangeEnd(hid_main_item& owner, const hid_item& item) {
        const bool complete = m_pending.has_value();
        if (!complete) m_pending.emplace().isRange = true;
        hid_usage& range = *m_pending;
        (item.tag == UsageMinimum ? range.minimum : range.maximum) = usageOf(owner, item);
        if (!complete) return;
        if (hasReport(owner.tag)) {
            uint16_t& next = m_nextDataIndex[owner.tag];
            range.dataIndexMinimum = next;
            range.dataIndexMaximum = static_cast<uint16_t>(next + std::abs(range.maximum - range.minimum));
            next = static_cast<uint16_t>(range.dataIndexMaximum + 1);
        }
        owner.usages.push_back(range);
        m_pending.reset();
    }

private:
    /// A usage of four bytes brings the usage page of its main item along.
    static uint8_t usageOf(hid_main_item& owner, const hid_item& item) {
        if (item.data.size() == 4) owner.usagePage = item.value >> 16;
        return static_cast<uint8_t>(item.value);
    }

    std::map<uint8_t, uint16_t> m_nextDataIndex;
    std::optional<hid_usage> m_pending;
};

bool setLocal(hid_main_item& owner, const hid_item& item, UsageReader& usages) {
    const auto value = static_cast<uint8_t>(item.value);
    switch (item.tag) {
    case Usage:
        usages.single(owner, item);
        return true;
    case UsageMinimum:
    case UsageMaximum:
        usages.rangeEnd(owner, item);
        return true;
    case DesignatorMinimum:
    case StringIndex:
        owner.slotA = value;
        return true;
    case DesignatorIndex:
    case DesignatorMaximum:
        owner.slotB = value;
        return true;
    case StringMinimum:
        owner.stringMinimum = value;
        return true;
    case StringMaximum:
        owner.stringMaximum = value;
        return true;
    case Delimiter:
        owner.delimiter = true;
        return true;
    default:
        return false;
    }
}

bool inReport(uint64_t firstBit, uint64_t bits, uint32_t length) {
    return length > 0 && firstBit + bits <= (uint64_t{length} - 1) * 8;
}

bool readBit(const uint8_t* report, uint64_t bit) {
    return (report[1 + bit / 8] >> (bit % 8) & 1) != 0;
}

void writeBit(uint8_t* report, uint64_t bit, bool on) {
    const auto mask = static_cast<uint8_t>(1 << (bit % 8));
    uint8_t& byte = report[1 + bit / 8];
    byte = static_cast<uint8_t>(on ? byte | mask : byte & ~mask);
}

/// What button and value capabilities have in common.
template <typename Cap>
void assignCap(Cap& cap, const hid_main_item& item, const hid_usage& usage) {
    cap.UsagePage = item.page();
    cap.ReportID = item.reportId;
    cap.IsAlias = item.delimiter;
    cap.BitField = static_cast<uint16_t>(item.flags);
    cap.LinkUsagePage = item.parent->page();
    cap.LinkUsage = item.parent->firstUsage();
    cap.IsRange = usage.isRange;
    cap.IsDesignatorRange = usage.isRange && item.slotA != item.slotB;
}

ButtonCap assignButtonCap(const hid_main_item& item, const hid_usage& usage) {
    ButtonCap cap;
    assignCap(cap, item, usage);
    cap.IsStringRange = usage.isRange && item.stringMinimum != item.stringMaximum;
    cap.Usage = usage.minimum;
    cap.DataIndex = usage.dataIndexMinimum;
    return cap;
}

ValueCap assignValueCap(const hid_main_item& item, const hid_usage& usage) {
    ValueCap cap;
    assignCap(cap, item, usage);
    cap.IsStringRange = item.stringMinimum != item.stringMaximum;
    cap.HasNull = (item.flags & kNullState) != 0;
    cap.BitSize = static_cast<uint16_t>(item.reportSize);
    cap.ReportCount = item.reportCount;
    cap.UnitsExp = item.unitExponent;
    cap.Units = item.unit;
    cap.LogicalMin = item.logicalMinimum;
    cap.LogicalMax = item.logicalMaximum;
    cap.PhysicalMin = item.physicalMinimum;
    cap.PhysicalMax = item.physicalMaximum;
    if (usage.isRange) {
        cap.UsageMin = usage.minimum;
        cap.UsageMax = usage.maximum;
        cap.StringMin = item.stringMinimum;
        cap.StringMax = item.stringMaximum;
        cap.DesignatorMin = item.slotA;
        cap.DesignatorMax = item.slotB;
        cap.DataIndexMin = usage.dataIndexMinimum;
        cap.DataIndexMax = usage.dataIndexMaximum;
    } else {
        cap.Usage = usage.minimum;
        cap.StringIndex = item.slotA;
        cap.DesignatorIndex = item.slotB;
        cap.DataIndex = usage.dataIndexMinimum;
    }
    return cap;
}

} // namespace

bool hid_usage::holds(uint32_t usage) const {
    return isRange ? minimum <= usage && usage <= maximum : minimum == usage;
}

bool hid_usage::holdsDataIndex(uint16_t index) const {
    return dataIndexMinimum <= index && index <= dataIndexMaximum;
}

// --- Parsing -----------------------------------------------------------------------------------------------

bool hid_parser::parse(const uint8_t* descriptor, uint32_t length, uint16_t primaryUsagePage) {
    *this = hid_parser();
    tokenize(descriptor, length);
    if (!buildMainItems()) {
        m_mainItems.clear(); // they belong to no report yet
        return false;
    }
    linkCollections();
    fillReports();
    const bool served = doGetDeviceCaps(primaryUsagePage);
    m_topLevelCollections.clear();
    return served;
}

void hid_parser::tokenize(const uint8_t* descriptor, uint32_t length) {
    uint32_t offset = 0;
    while (offset < length) {
        const uint8_t prefix = descriptor[offset++];
        const uint32_t size = (prefix & 3) == 3 ? 4 : prefix & 3;
        if (size > length - offset) return; // the descriptor was cut off in its last item
        hid_item item;
        item.type = prefix >> 2 & 3;
        item.tag = prefix >> 4;
        item.data.assign(descriptor + offset, descriptor + offset + size);
        for (uint32_t i = 0; i < size; ++i)
            item.value |= uint32_t{item.data[i]} << (8 * i);
        m_items.push_back(std::move(item));
        offset += size;
    }
}

bool hid_parser::buildMainItems() {
    hid_main_item global;
    std::vector<const hid_item*> locals;
    UsageReader usages;
    for (const hid_item& item : m_items) {
        if (item.type == GlobalItem && !setGlobal(global, item)) return false;
        if (item.type == LocalItem) locals.push_back(&item);
        if (item.type != MainItem) continue;

        const MainItemRecord main = std::make_shared<hid_main_item>(global);
        main->tag = item.tag;
        main->flags = item.value;
        for (const hid_item* local : locals)
            if (!setLocal(*main, *local, usages)) return false;
        locals.clear();
        m_mainItems.push_back(main);
    }
    return true;
}

/// Gives each item its collection. Only one enclosing collection is remembered, so nesting is followed two
/// levels deep.
void hid_parser::linkCollections() {
    const hid_main_item* current = nullptr;
    const hid_main_item* previous = nullptr;
    for (const MainItemRecord& item : m_mainItems) {
        if (item->tag == Collection) {
            previous = std::exchange(current, item.get());
        } else if (item->tag == EndCollection) {
            current = std::exchange(previous, nullptr);
        } else {
            item->parent = current;
        }
    }
}

void hid_parser::fillReports() {
    for (const MainItemRecord& item : m_mainItems) {
        auto& report = m_reports[item->reportId];
        if (!report) report = std::make_shared<hid_report_id>();
        report->items.push_back(item.get());
        item->report = report.get();
    }
}

// --- Capabilities ------------------------------------------------------------------------------------------

bool hid_parser::doGetDeviceCaps(uint16_t primaryUsagePage) {
    m_primaryUsagePage = primaryUsagePage;
    if (m_primaryUsagePage == 0) getPrimaryUsagePage(m_primaryUsagePage);
    for (const MainItemRecord& item : m_mainItems)
        if (item->tag == Collection && item->usagePage == m_primaryUsagePage)
            m_topLevelCollections.push_back(item.get());
    if (m_topLevelCollections.empty()) return false;

    m_deviceCaps.UsagePage = m_topLevelCollections.front()->page();
    m_deviceCaps.Usage = m_topLevelCollections.front()->firstUsage();

    struct Kind {
        ReportType type;
        uint16_t DeviceCaps::*byteLength;
        uint16_t DeviceCaps::*buttons;
        uint16_t DeviceCaps::*values;
        uint16_t DeviceCaps::*dataIndices;
    };
    // clang-format off
    static constexpr Kind kKinds[] = {
        {ReportTypeFeature, &DeviceCaps::FeatureReportByteLength, &DeviceCaps::NumberFeatureButtonCaps, &DeviceCaps::NumberFeatureValueCaps, &DeviceCaps::NumberFeatureDataIndices},
        {ReportTypeInput,   &DeviceCaps::InputReportByteLength,   &DeviceCaps::NumberInputButtonCaps,   &DeviceCaps::NumberInputValueCaps,   &DeviceCaps::NumberInputDataIndices},
        {ReportTypeOutput,  &DeviceCaps::OutputReportByteLength,  &DeviceCaps::NumberOutputButtonCaps,  &DeviceCaps::NumberOutputValueCaps,  &DeviceCaps::NumberOutputDataIndices},
    };
    // clang-format on
    for (const Kind& kind : kKinds) {
        collectCaps(kind.type);
        m_deviceCaps.*kind.buttons = static_cast<uint16_t>(m_buttonCaps[kind.type].size());
        m_deviceCaps.*kind.values = static_cast<uint16_t>(m_valueCaps[kind.type].size());
        m_deviceCaps.*kind.dataIndices =
            static_cast<uint16_t>(m_deviceCaps.*kind.buttons + m_deviceCaps.*kind.values);
        m_deviceCaps.*kind.byteLength = static_cast<uint16_t>(getMaxBufferSize(mainTagOf(kind.type)) + 1);
    }
    return true;
}

bool hid_parser::isItemCollectionBelongsToDevCapsCollection(const hid_main_item& item) const {
    return item.parent &&
           std::ranges::find(m_topLevelCollections, item.parent) != m_topLevelCollections.end();
}

void hid_parser::collectCaps(ReportType type) {
    for (const MainItemRecord& item : m_mainItems) {
        if (item->tag != mainTagOf(type) || !isItemCollectionBelongsToDevCapsCollection(*item)) continue;
        for (const hid_usage& usage : item->usages) {
            if (item->reportSize == 1) m_buttonCaps[type].push_back(assignButtonCap(*item, usage));
            if (item->reportSize > 1) m_valueCaps[type].push_back(assignValueCap(*item, usage));
        }
    }
}

/// Returns the size of the longest report of this kind. A report counts only when its first item inside any
/// collection lies in a collection on the primary usage page.
uint32_t hid_parser::getMaxBufferSize(uint8_t mainTag) const {
    uint32_t longest = 0;
    for (const auto& [id, report] : m_reports) {
        const auto first = std::ranges::find_if(report->items, [](const auto* item) { return item->parent; });
        if (first == report->items.end() || !isItemCollectionBelongsToDevCapsCollection(**first)) continue;
        longest = std::max(longest, report->byteLength(mainTag));
    }
    return longest;
}

bool hid_parser::getPrimaryUsagePage(uint16_t& page) const {
    const auto first = std::ranges::find_if(
        m_items, [](const hid_item& item) { return item.type == GlobalItem && item.tag == UsagePage; });
    if (first == m_items.end()) return false;
    page = static_cast<uint16_t>(first->value);
    return true;
}

bool hid_parser::getDeviceCaps(DeviceCaps* caps) const {
    if (!caps) return false;
    *caps = m_deviceCaps;
    return true;
}

bool hid_parser::getDeviceButtonCaps(ReportType type, std::vector<ButtonCap>& caps) const {
    caps = mainTagOf(type) == 0 ? std::vector<ButtonCap>{} : m_buttonCaps[type];
    return true;
}

bool hid_parser::getDeviceValueCaps(ReportType type, std::vector<ValueCap>& caps) const {
    caps = mainTagOf(type) == 0 ? std::vector<ValueCap>{} : m_valueCaps[type];
    return true;
}

bool hid_parser::getReportBufferSize(uint8_t reportId, uint8_t mainTag, uint32_t& size) const {
    const auto report = m_reports.find(reportId);
    if (report == m_reports.end() || !hasReport(mainTag)) return false;
    size = report->second->byteLength(mainTag);
    return true;
}

bool hid_parser::getUsagePageToThatBelongsReportWithId(uint8_t reportId, uint16_t& page) const {
    const auto report = m_reports.find(reportId);
    if (report == m_reports.end()) return false;
    const hid_main_item* const first = report->second->items.front();
    page = (m_hasMixedPages && first->parent ? first->parent : first)->page();
    return true;
}

// --- Finding fields ----------------------------------------------------------------------------------------

hid_parser::Field hid_parser::getMainItem(uint8_t mainTag, uint16_t dataIndex) const {
    for (const MainItemRecord& item : m_mainItems) {
        if (item->tag != mainTag || mainTag == 0) continue;
        for (const hid_usage& usage : item->usages)
            if (usage.holdsDataIndex(dataIndex)) return {item.get(), &usage};
    }
    return {};
}

hid_parser::Field hid_parser::getMainItem(uint8_t mainTag, uint16_t usagePage, uint16_t usage) const {
    for (const MainItemRecord& item : m_mainItems) {
        if (item->tag != mainTag || item->usagePage != usagePage) continue;
        for (const hid_usage& entry : item->usages)
            if (entry.holds(usage)) return {item.get(), &entry};
    }
    return {};
}

/// Returns the first bit of the field in the report data. A range takes the place of one field.
uint64_t hid_parser::getUsageBufferOffset(const Field& field) {
    uint64_t bit = 0;
    for (const hid_main_item* item : field.item->report->items) {
        if (item == field.item) break;
        if (item->tag == field.item->tag) bit += item->bits();
    }
    return bit + uint64_t(field.usage - field.item->usages.data()) * field.item->reportSize;
}

bool hid_parser::getReportId(uint32_t usagePage, uint8_t usage, uint8_t& reportId) const {
    for (const MainItemRecord& item : m_mainItems) {
        if (item->usagePage != usagePage || !startsEntry(*item, usage)) continue;
        reportId = item->reportId;
        return true;
    }
    return false;
}

bool hid_parser::getUsageReportType(uint32_t usagePage, uint8_t usage, uint8_t reportId,
                                    uint8_t& mainTag) const {
    for (const MainItemRecord& item : m_mainItems) {
        if (item->reportId != reportId || item->usagePage != usagePage || !startsEntry(*item, usage))
            continue;
        mainTag = item->tag;
        return true;
    }
    return false;
}

bool hid_parser::getUsageOffsetAndSize(uint32_t usagePage, uint8_t usage, uint8_t reportId, uint8_t mainTag,
                                       uint32_t& bitOffset, uint32_t& size) const {
    for (const MainItemRecord& item : m_mainItems) {
        if (item->reportId != reportId || item->tag != mainTag || item->usagePage != usagePage) continue;
        const hid_usage* entry = startsEntry(*item, usage);
        if (!entry) continue;
        bitOffset = static_cast<uint32_t>(getUsageBufferOffset({item.get(), entry}));
        size = item->reportSize;
        return true;
    }
    return false;
}

const hid_usage* hid_parser::startsEntry(const hid_main_item& item, uint8_t usage) {
    const auto entry = std::ranges::find(item.usages, usage, &hid_usage::minimum);
    return entry == item.usages.end() ? nullptr : &*entry;
}

// --- Reading and writing reports ---------------------------------------------------------------------------

bool hid_parser::readField(const Field& field, uint32_t& value, const uint8_t* report, uint32_t length) {
    if (!field.item || field.usage->isRange) return false;
    const uint64_t first = getUsageBufferOffset(field);
    if (!inReport(first, field.item->reportSize, length)) return false;
    value = 0;
    for (uint32_t i = 0; i < std::min<uint32_t>(field.item->reportSize, 32); ++i)
        value |= uint32_t{readBit(report, first + i)} << i;
    return true;
}

/// Some fields take a negative number, which comes with all its upper bits set.
static bool fits(uint32_t value, uint32_t bits) {
    if (bits >= 32) return true;
    return value >> bits == 0 || (bits > 0 && static_cast<int32_t>(value) >> (bits - 1) == -1);
}

bool hid_parser::getData(ReportType type, uint16_t dataIndex, uint32_t& value, const uint8_t* report,
                         uint32_t length) const {
    return readField(getMainItem(mainTagOf(type), dataIndex), value, report, length);
}

bool hid_parser::getValue(ReportType type, uint16_t usagePage, uint16_t usage, uint32_t& value,
                          const uint8_t* report, uint32_t length) const {
    return readField(getMainItem(mainTagOrInput(type), usagePage, usage), value, report, length);
}

bool hid_parser::setValue(ReportType type, uint16_t usagePage, uint16_t usage, uint32_t value,
                          uint8_t* report, uint32_t length) const {
    const Field field = getMainItem(mainTagOrInput(type), usagePage, usage);
    if (!field.item || field.usage->isRange) return false;
    const uint64_t first = getUsageBufferOffset(field);
    if (!inReport(first, field.item->reportSize, length) || !fits(value, field.item->reportSize))
        return false;
    for (uint32_t i = 0; i < field.item->reportSize; ++i)
        writeBit(report, first + i, i < 32 && (value >> i & 1) != 0);
    if (report[0] == 0) report[0] = field.item->reportId;
    return true;
}

bool hid_parser::setData(ReportType type, uint16_t dataIndex, uint32_t bit, uint8_t* report,
                         uint32_t length) const {
    const Field field = getMainItem(mainTagOf(type), dataIndex);
    if (!field.item) return false;
    const uint64_t position = getUsageBufferOffset(field);
    if (!inReport(position, 1, length)) return false;
    writeBit(report, position, bit != 0);
    if (report[0] == 0) report[0] = field.item->reportId;
    return true;
}

bool hid_parser::getValueArraySize(uint32_t& size, ReportType type, uint16_t usagePage,
                                   uint16_t usage) const {
    const Field field = getMainItem(mainTagOrInput(type), usagePage, usage);
    if (!field.item) return false;
    size = static_cast<uint32_t>((field.item->bits() + 7) / 8);
    return true;
}

bool hid_parser::getValueArray(ReportType type, uint16_t usagePage, uint16_t usage, uint8_t* out,
                               uint16_t outLength, const uint8_t* report, uint32_t length) const {
    const Field field = getMainItem(mainTagOrInput(type), usagePage, usage);
    if (!field.item) return false;
    if (outLength == 0) return true;
    const uint64_t first = getUsageBufferOffset(field);
    const uint32_t bitsPerByte = std::min<uint32_t>(field.item->reportSize, 8);
    if (!inReport(first, 8 * (uint64_t{outLength} - 1) + bitsPerByte, length)) return false;
    for (uint32_t j = 0; j < outLength; ++j) {
        out[j] = 0;
        for (uint32_t i = 0; i < bitsPerByte; ++i)
            out[j] = static_cast<uint8_t>(out[j] | readBit(report, first + 8 * j + i) << i);
    }
    return true;
}

template <typename Visitor>
void hid_parser::forEachButtonItem(ReportType type, uint16_t usagePage, Visitor visit) const {
    const uint8_t mainTag = mainTagOf(type);
    if (mainTag == 0) return;
    for (const MainItemRecord& item : m_mainItems)
        if (item->tag == mainTag && item->reportSize == 1 && item->parent &&
            (item->parent->usagePage == usagePage || (m_hasMixedPages && item->usagePage == usagePage)))
            visit(*item);
}

bool hid_parser::getUsages(ReportType type, uint16_t usagePage, uint16_t usages[], uint32_t& count,
                           const uint8_t* report, uint32_t length) const {
    uint32_t found = 0;
    forEachButtonItem(type, usagePage, [&](const hid_main_item& item) {
        if (length == 0 || (report[0] != 0 && report[0] != item.reportId)) return;
        for (const hid_usage& usage : item.usages) {
            if (usage.isRange || found == count) continue;
            // A bit that lies beyond a short report counts as off.
            const uint64_t bit = getUsageBufferOffset({&item, &usage});
            if (inReport(bit, 1, length) && readBit(report, bit)) usages[found++] = usage.minimum;
        }
    });
    count = found;
    return true;
}

void hid_parser::writeInRange(const Field& range, uint16_t usage, uint32_t bit, uint8_t* report,
                              uint32_t length) {
    const hid_main_item& item = *range.item;
    uint64_t index = usage - range.usage->minimum;
    for (const hid_usage* earlier = item.usages.data(); earlier != range.usage; ++earlier)
        index += earlier->isRange ? std::max(earlier->maximum - earlier->minimum + 1, 0) : 1;
    const uint64_t offset = index * item.reportSize;
    const uint64_t position = getUsageBufferOffset({&item, item.usages.data()}) + offset;
    if (offset >= item.bits() || !inReport(position, 1, length)) return;
    writeBit(report, position, bit != 0);
    if (report[0] == 0) report[0] = item.reportId;
}

void hid_parser::writeUsages(ReportType type, uint16_t usagePage, const uint16_t usages[], uint32_t number,
                             uint32_t bit, uint8_t* report, uint32_t length) const {
    for (uint32_t i = 0; i < number; ++i) {
        const Field field = getMainItem(mainTagOrInput(type), usagePage, usages[i]);
        if (!field.item || mainTagOf(type) == 0) continue;
        if (field.usage->isRange)
            writeInRange(field, usages[i], bit, report, length);
        else
            setData(type, field.usage->dataIndexMinimum, bit, report, length);
    }
}

bool hid_parser::setUsages(ReportType type, uint16_t usagePage, const uint16_t usages[], uint32_t number,
                           uint8_t* report, uint32_t length) const {
    writeUsages(type, usagePage, usages, number, 1, report, length);
    return true;
}

bool hid_parser::unsetUsages(ReportType type, uint16_t usagePage, const uint16_t usages[], uint32_t number,
                             uint8_t* report, uint32_t length) const {
    writeUsages(type, usagePage, usages, number, 0, report, length);
    return true;
}

uint32_t hid_parser::getMaxUsageListLen(ReportType type, uint16_t usagePage) const {
    size_t entries = 0;
    forEachButtonItem(type, usagePage, [&](const hid_main_item& item) { entries += item.usages.size(); });
    return static_cast<uint32_t>(entries);
}

uint32_t hid_parser::getMaxDataIndex(ReportType type) const {
    const uint8_t mainTag = mainTagOf(type);
    uint32_t singles = 0;
    for (const MainItemRecord& item : m_mainItems)
        if (item->tag == mainTag && mainTag != 0)
            singles += static_cast<uint32_t>(std::ranges::count(item->usages, false, &hid_usage::isRange));
    return singles;
}

// --- Kinds of controls -------------------------------------------------------------------------------------

namespace {

constexpr uint32_t kRelative = 0x04;
constexpr uint32_t kNoPreferredState = 0x20;

bool isDataVariable(uint32_t flags) {
    return (flags & 0x03) == 0x02;
}

} // namespace

bool isOnOffControl(uint32_t flags, uint32_t logicalMinimum, uint32_t logicalMaximum) {
    if (!isDataVariable(flags)) return false;
    const bool relative = (flags & kRelative) != 0;
    const bool noPreferredState = (flags & kNoPreferredState) != 0;
    if (relative && noPreferredState) return logicalMinimum == 0xFFFF && logicalMaximum == 1;
    return (relative || noPreferredState) && logicalMinimum == 0 && logicalMaximum == 1;
}

bool isOneShotControl(uint32_t flags, uint32_t logicalMinimum, uint32_t logicalMaximum) {
    return isDataVariable(flags) && (flags & (kRelative | kNoPreferredState)) == kRelative &&
           logicalMinimum == 0 && logicalMaximum == 1;
}

bool isMomentaryControl(uint32_t flags, uint32_t logicalMinimum, uint32_t logicalMaximum) {
    return isDataVariable(flags) && (flags & (kRelative | kNoPreferredState)) == 0 && logicalMinimum == 0 &&
           logicalMaximum == 1;
}

bool isRetriggerControl(uint32_t, uint32_t, uint32_t) {
    return false;
}
