#pragma once

#include "Protocols/WQEncoder/WQIdTables.h"

#include <memory>
#include <vector>

/// The elements of a packet, in order.
class VoskarPayload : public wq_serializable {
public:
    /// Returns the payload that can read a packet of these types.
    static std::shared_ptr<VoskarPayload> forReading(int packetType, int messageType);

    VoskarPayload() = default;
    explicit VoskarPayload(std::vector<WQElementPtr> elements) : m_elements(std::move(elements)) {}

    void serialize(wq_deque& stream) const override;
    /// Reads the elements in order and drops them from the first one that is cut short. Returns kRead.
    int deserialize(wq_deque& stream) override;
    int getLength() const override;

    void addPayloadElement(const WQElementPtr& element) { m_elements.push_back(element); }
    /// Returns an empty pointer for an index outside the payload.
    WQElementPtr getPayloadElement(unsigned index) const;
    int getElementCount() const { return static_cast<int>(m_elements.size()); }

private:
    std::vector<WQElementPtr> m_elements;
};
