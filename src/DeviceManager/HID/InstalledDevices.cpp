#include "DeviceManager/HID/InstalledDevices.h"

#include "Base/TypeConverter.h"
#include "Utility/Files/Serializer.h"
#include "Utility/Installation/PathUtils.h"

#include <boost/make_shared.hpp>
#include <boost/serialization/level.hpp>
#include <boost/serialization/traits.hpp>

#include <chrono>
#include <cwchar>
#include <filesystem>
#include <map>
#include <mutex>

namespace {

using boost::serialization::make_nvp;

template <typename Entry>
struct Field {
    const char* element;
    std::wstring Entry::*text;
};

// clang-format off
// In the order of the file.
constexpr Field<DeviceConfig> kDeviceFields[] = {
    {"ProductId",             &DeviceConfig::ProductId},
    {"UsagePage",             &DeviceConfig::UsagePage},
    {"Name",                  &DeviceConfig::Name},
    {"Assembly",              &DeviceConfig::Assembly},
    {"DeviceEventHandler",    &DeviceConfig::DeviceEventHandler},
    {"HostCommandHandler",    &DeviceConfig::HostCommandHandler},
    {"DeviceListenerHandler", &DeviceConfig::DeviceListenerHandler},
    {"HostCommandDelay",      &DeviceConfig::HostCommandDelay},
};
constexpr Field<DFUConfig> kDfuFields[] = {
    {"ProductID",             &DFUConfig::ProductID},
    {"USBDFUHandler",         &DFUConfig::USBDFUHandler},
    {"BaseDFUHandler",        &DFUConfig::BaseDFUHandler},
    {"HeadsetDFUHandler",     &DFUConfig::HeadsetDFUHandler},
    {"LanguageDFUHandler",    &DFUConfig::LanguageDFUHandler},
    {"HSLanguageDFUHandler",  &DFUConfig::HSLanguageDFUHandler},
    {"BC5DFUHandler",         &DFUConfig::BC5DFUHandler},
    {"TuningDFUHandler",      &DFUConfig::TuningDFUHandler},
    {"HSOTADFUHandler",       &DFUConfig::HSOTADFUHandler},
    {"LanguageOTADFUHandler", &DFUConfig::LanguageOTADFUHandler},
    {"PICDFUHandler",         &DFUConfig::PICDFUHandler},
};
// clang-format on

/// An element that is read by its content alone. The numbers that Boost gives to classes and objects may be
/// there, but do not count, so that the file can be edited by hand.
template <typename Content>
struct Element : boost::serialization::traits<Element<Content>, boost::serialization::object_serializable,
                                              boost::serialization::track_never> {
    explicit Element(Content readContent) : content(std::move(readContent)) {}

    template <typename Archive>
    void serialize(Archive&, unsigned) {
        content();
    }

    Content content;
};

template <typename Archive, typename Content>
void readElement(Archive& archive, const char* name, Content content) {
    Element<Content> element(std::move(content));
    archive >> make_nvp(name, element);
}

/// <name> <count/> <item_version/> <item> <px> the entry's texts </px> </item> … </name>
template <typename Archive, typename Entry, size_t N>
void readList(Archive& archive, const char* name, const Field<Entry> (&fields)[N],
              std::vector<boost::shared_ptr<Entry>>& entries) {
    entries.clear();
    readElement(archive, name, [&] {
        size_t count = 0;
        unsigned version = 0;
        archive >> make_nvp("count", count) >> make_nvp("item_version", version);
        while (entries.size() < count) {
            const auto entry = boost::make_shared<Entry>();
            readElement(archive, "item", [&] {
                readElement(archive, "px", [&] {
                    for (const Field<Entry>& field : fields)
                        Corvex::serializeText(archive, field.element, (*entry).*field.text);
                });
            });
            entries.push_back(entry);
        }
    });
}

} // namespace

BOOST_CLASS_IMPLEMENTATION(InstalledDevices, boost::serialization::object_serializable)
BOOST_CLASS_TRACKING(InstalledDevices, boost::serialization::track_never)

namespace boost::serialization {

template <typename Archive>
void serialize(Archive& archive, InstalledDevices& installed, unsigned) {
    readList(archive, "devices", kDeviceFields, installed.devices);
    readList(archive, "dfu", kDfuFields, installed.dfu);
}

} // namespace boost::serialization

namespace {

struct CachedFile {
    std::chrono::seconds modified;
    InstalledDevices content;
};

std::chrono::seconds modificationTime(const std::wstring& path) {
    const auto time = std::filesystem::last_write_time(utf8(path)).time_since_epoch();
    return std::chrono::duration_cast<std::chrono::seconds>(time);
}

} // namespace

bool Corvex::Serializer<InstalledDevices, true>::Deserialize(InstalledDevices& out) const {
    static std::mutex mutex;
    static std::map<std::wstring, CachedFile> cache;
    const std::lock_guard lock(mutex);
    try {
        const auto modified = modificationTime(m_path);
        if (const auto known = cache.find(m_path);
            known != cache.end() && known->second.modified == modified) {
            out = known->second.content;
            return true;
        }
        const bool read = Serializer<InstalledDevices, false>(m_path).Deserialize(out);
        if (read) cache[m_path] = {modified, out};
        return read;
    } catch (const std::exception& exception) {
        LOG_ERROR(std::string(exception.what()));
        return false;
    }
}

DMResult GetInstalledDevices(InstalledDevices& out) {
    const std::wstring path = Corvex::PathUtils::getInstalledDevicesFileName();
    LOG_INFO("Loading device configuration from: " + utf8(path));
    return Corvex::Serializer<InstalledDevices, true>(path).Deserialize(out) ? DM_RESULT_SUCCESS
                                                                             : DM_RESULT_FAIL;
}

DMResult GetDeviceHandler(int productId, boost::shared_ptr<DeviceConfig>& entry) {
    InstalledDevices installed;
    GetInstalledDevices(installed);
    for (const auto& device : installed.devices) {
        if (std::wcstol(device->ProductId.c_str(), nullptr, 16) != productId) continue;
        entry = device;
        LOG_INFO("Getting device handler for device with pid: " + utf8(device->ProductId) + ", handler " +
                 utf8(device->HostCommandHandler));
        return DM_RESULT_SUCCESS;
    }
    return DM_RESULT_NOT_FOUND;
}
