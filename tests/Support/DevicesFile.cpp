#include "tests/Support/DevicesFile.h"

#include <fstream>

DevicesFile::DevicesFile(const std::vector<Entry>& devices, const std::vector<std::string>& updatedProducts) {
    for (const Entry& entry : devices)
        m_devices += item(R"(class_id="2" tracking_level="0" version="1")", R"(class_id="3" )", "3",
                          "<ProductId>" + entry.productId + "</ProductId><UsagePage>FFA0</UsagePage><Name>" +
                              entry.name + "</Name><Assembly>" + entry.assembly +
                              "</Assembly><DeviceEventHandler>Events</DeviceEventHandler>"
                              "<HostCommandHandler>Command</HostCommandHandler>"
                              "<DeviceListenerHandler>Listener</DeviceListenerHandler>"
                              "<HostCommandDelay>25</HostCommandDelay>",
                          &entry == &devices.front());
    for (const std::string& productId : updatedProducts)
        m_dfu +=
            item(R"(class_id="5" tracking_level="0" version="1")", R"(class_id="6" )", "6",
                 "<ProductID>" + productId +
                     "</ProductID><USBDFUHandler>usb</USBDFUHandler><BaseDFUHandler>base</BaseDFUHandler>"
                     "<HeadsetDFUHandler></HeadsetDFUHandler><LanguageDFUHandler>language"
                     "</LanguageDFUHandler><HSLanguageDFUHandler>hslanguage</HSLanguageDFUHandler>"
                     "<BC5DFUHandler>bc5</BC5DFUHandler><TuningDFUHandler>tuning</TuningDFUHandler>"
                     "<HSOTADFUHandler>hsota</HSOTADFUHandler><LanguageOTADFUHandler>languageota"
                     "</LanguageOTADFUHandler><PICDFUHandler>pic</PICDFUHandler>",
                 &productId == &updatedProducts.front());
    m_deviceCount = devices.size();
    m_dfuCount = updatedProducts.size();
}

std::string DevicesFile::text() const {
    return R"(<?xml version="1.0" encoding="UTF-8" standalone="yes" ?>
<!DOCTYPE boost_serialization>
<boost_serialization signature="serialization::archive" version="13">
<xmlRoot class_id="0" tracking_level="0" version="0">
<devices class_id="1" tracking_level="0" version="0"><count>)" +
           std::to_string(m_deviceCount) + "</count><item_version>1</item_version>\n" + m_devices +
           R"(</devices>
<dfu class_id="4" tracking_level="0" version="0"><count>)" +
           std::to_string(m_dfuCount) + "</count><item_version>1</item_version>\n" + m_dfu +
           "</dfu>\n</xmlRoot>\n</boost_serialization>\n";
}

std::string DevicesFile::item(const std::string& itemClass, const std::string& objectClass,
                              const std::string& classId, const std::string& content, bool first) {
    return "<item" + (first ? " " + itemClass : "") + "><px " +
           (first ? objectClass + R"(tracking_level="1" version="0")"
                  : "class_id_reference=\"" + classId + "\"") +
           " object_id=\"_" + std::to_string(m_objects++) + "\">" + content + "</px></item>\n";
}

void DevicesFile::write(const std::filesystem::path& path) const {
    std::ofstream(path) << text();
}
