#include "Protocols/UsbDfu/DriverShield.h"

#include "Base/Trace.h"

#include <cstdio>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

static_assert(sizeof(xj::DriverShieldInfo) == 128 && sizeof(xj::DriverShieldTarget) == 40);

void com_corvex_driver_CorvexDriverShieldInfo::init(uint16_t clients, uint16_t targets, uint32_t value,
                                                    const char* description) {
    *this = {kMajorVersion, kMinorVersion, clients, targets, value};
    std::string_view(description ? description : "").copy(text, sizeof(text) - 1);
}

namespace xj {
namespace {

class BuiltInShield final : public DriverShieldConnection {
public:
    IOReturn userClientGetInfo(DriverShieldInfo& info) override {
        info.init(UINT16_MAX, UINT16_MAX, 0, "built in");
        return kIOReturnSuccess;
    }
    IOReturn userClientOpen() override { return kIOReturnSuccess; }
    IOReturn userClientClose() override { return userClientSetTargets({}); }
    IOReturn userClientSetTargets(std::span<const DriverShieldTarget> targets) override {
        m_targets.assign(targets.begin(), targets.end());
        return kIOReturnSuccess;
    }
    IOReturn userClientCaptureDevice(bool, uint16_t vendor, uint16_t product, uint16_t release,
                                     uint32_t location) override {
        UsbDevice device;
        if (const IOReturn error = device.bind(vendor, product, location)) return error;
        return device.service().release == release ? kIOReturnSuccess : kIOReturnNotFound;
    }

private:
    std::vector<DriverShieldTarget> m_targets;
};

/// Returns whether the status is a success. Otherwise prints `failure`, which is a format for the status.
bool succeeded(IOReturn status, const char* failure) {
    if (status != kIOReturnSuccess) std::fprintf(stderr, failure, static_cast<unsigned>(status));
    return status == kIOReturnSuccess;
}

} // namespace

std::unique_ptr<DriverShieldConnection> connectToBuiltInShield() {
    return std::make_unique<BuiltInShield>();
}

bool DriverShield::connect() {
    if (!m_connection) m_connection = m_connector();
    return m_connection != nullptr;
}

void DriverShield::disconnect() {
    close();
    m_connection.reset();
    m_info.clear();
}

bool DriverShield::open() {
    if (!m_isOpen && isDriverCompatible())
        m_isOpen = succeeded(m_connection->userClientOpen(), "open: user client open returned error %08x\n");
    return m_isOpen;
}

void DriverShield::close() {
    if (std::exchange(m_isOpen, false)) m_connection->userClientClose();
}

bool DriverShield::getDriverInfo() {
    if (!m_info.isValid() && connect() && m_connection->userClientGetInfo(m_info) != kIOReturnSuccess)
        m_info.clear();
    return m_info.isValid();
}

bool DriverShield::setTargets(std::span<const DriverShieldTarget> targets) {
    if (!m_isOpen || maxTargets() == 0 || targets.size() > maxTargets()) return false;
    if (targets.empty()) return clearTargets();
    return succeeded(m_connection->userClientSetTargets(targets), "setTargets: error %08x setting targets\n");
}

bool DriverShield::clearTargets() {
    return m_isOpen && succeeded(m_connection->userClientSetTargets({}),
                                 "bool xj::DriverShield::clearTargets(): clear targets error %08x\n");
}

bool DriverShield::canCaptureDevice(uint16_t vendor, uint16_t product, uint16_t release, uint32_t location) {
    return m_isOpen && m_connection->userClientCaptureDevice(false, vendor, product, release, location) ==
                           kIOReturnSuccess;
}

bool DriverShield::captureDevice(uint16_t vendor, uint16_t product, uint16_t release, uint32_t location) {
    return m_isOpen &&
           succeeded(m_connection->userClientCaptureDevice(true, vendor, product, release, location),
                     "captureDevice: error %08x\n");
}

} // namespace xj

std::unique_ptr<XJDriverShield> XJDriverShield::create(xj::DriverShield::Connector connector) {
    std::unique_ptr<XJDriverShield> shield(new XJDriverShield(std::move(connector)));
    if (shield->m_shield.open()) return shield;
    LOG_ERROR("Unable to open kernel driver");
    return nullptr;
}

bool XJDriverShield::setTargets(const std::vector<Target>& targets) {
    std::vector<xj::DriverShieldTarget> records;
    for (const Target& target : targets) {
        xj::DriverShieldTarget& record = records.emplace_back();
        for (const auto& [key, value] : target) {
            if (key == "VendorID") record.vendorId().set(value & UINT16_MAX);
            if (key == "ProductID") record.productId().set(value & UINT16_MAX);
            if (key == "DeviceRelease") record.deviceRelease().set(value & UINT16_MAX);
            if (key == "LocationID") record.locationId().set(value);
        }
    }
    return m_shield.setTargets(records);
}
