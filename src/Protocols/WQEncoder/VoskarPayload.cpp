#include "Protocols/WQEncoder/VoskarPayload.h"

#include "Protocols/WQEncoder/WQPacket.h"

#include <algorithm>
#include <memory>
#include <vector>

namespace {

/// An id, and then the elements that a table names for it.
class TablePayload : public VoskarPayload {
public:
    explicit TablePayload(std::span<const WQElementSchema> table) : m_table(table) {}

    int deserialize(wq_deque& stream) override {
        if (append(pWQUInt16(0), stream))
            readElements(WQConvert::getUint16Value(getPayloadElement(0)), stream);
        return kRead;
    }

protected:
    virtual void readElements(uint16_t id, wq_deque& stream) {
        for (const auto& element : getPayloadFromSchema(id, m_table.data(), static_cast<int>(m_table.size())))
            if (!append(element, stream)) return;
    }

    /// Adds the element only if the stream holds it whole.
    bool append(const WQElementPtr& element, wq_deque& stream) {
        if (element->deserialize(stream) != kRead) return false;
        addPayloadElement(element);
        return true;
    }

private:
    const std::span<const WQElementSchema> m_table;
};

/// A setting's value or an event. Either may be the list of kWQHeadsetCallStatus.
class StatePayload : public TablePayload {
public:
    using TablePayload::TablePayload;

private:
    void readElements(uint16_t id, wq_deque& stream) override {
        if (id != kWQHeadsetCallStatus) return TablePayload::readElements(id, stream);
        const auto read = [&](const WQElementPtr& element) { return element->deserialize(stream) == kRead; };
        append(pWQUInt16(0), stream);
        for (int left = WQConvert::getUint16Value(getPayloadElement(1)); left > 0; --left) {
            const WQElementPtr record[] = {pWQUInt8(0), pWQUInt8(0), pWQString({}), pWQString({})};
            if (!std::ranges::all_of(record, read)) return;
            for (const WQElementPtr& element : record)
                addPayloadElement(element);
        }
    }
};

template <typename... Types>
std::shared_ptr<VoskarPayload> fixedPayload(Types... types) {
    return std::make_shared<VoskarPayload>(std::vector<WQElementPtr>{makeWQElement(types)...});
}

} // namespace

std::shared_ptr<VoskarPayload> VoskarPayload::forReading(int packetType, int messageType) {
    if (packetType == WQ_PACKET_FILE_TRANSFER) return std::make_shared<TablePayload>(WQFileTransfer_in);
    // clang-format off
    switch (messageType) {
    case WQ_GET_SETTING:
    case WQ_PERFORM_COMMAND:         return fixedPayload(WQ_UINT16);
    case WQ_SETTING_SUCCESS:         return std::make_shared<StatePayload>(WQsettings_out);
    case WQ_EVENT:                   return std::make_shared<StatePayload>(WQevents_out);
    case WQ_COMMAND_SUCCESS:         return std::make_shared<TablePayload>(WQcommands_out);
    case WQ_SETTING_EXCEPTION:
    case WQ_COMMAND_EXCEPTION:       return std::make_shared<TablePayload>(WQexceptions_out);
    case WQ_DEVICE_PROTOCOL_VERSION: return fixedPayload(WQ_UINT8, WQ_UINT8);
    case WQ_METADATA:                return fixedPayload(WQ_UINT16_ARRAY, WQ_UINT16_ARRAY, WQ_UINT16_ARRAY, WQ_BYTE_ARRAY);
    default:                         return fixedPayload();
    }
    // clang-format on
}

void VoskarPayload::serialize(wq_deque& stream) const {
    for (const WQElementPtr& element : m_elements)
        element->serialize(stream);
}

int VoskarPayload::deserialize(wq_deque& stream) {
    size_t count = 0;
    while (count < m_elements.size() && m_elements[count]->deserialize(stream) == kRead)
        ++count;
    m_elements.resize(count);
    return kRead;
}

int VoskarPayload::getLength() const {
    int length = 0;
    for (const WQElementPtr& element : m_elements)
        length += element->getLength();
    return length;
}

WQElementPtr VoskarPayload::getPayloadElement(unsigned index) const {
    return index < m_elements.size() ? m_elements[index] : nullptr;
}
