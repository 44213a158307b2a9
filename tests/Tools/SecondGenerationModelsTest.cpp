#include "tools/virtual-headset/SecondGenerationModels.h"

#include "Protocols/WQEncoder/WQPacket.h"

#include <gtest/gtest.h>

using namespace VirtualWq;

namespace {

// The product's codec writes back exactly what it has read only when both sides agree on the layout.
TEST(SecondGenerationModels, EverySettingHasTheLayoutThatTheProductReads) {
    for (const Model& model : {Model::corded(), Model::base(), Model::display()})
        for (const auto& [address, node] : model.nodes)
            for (const Setting& setting : node.settings) {
                if (setting.value.empty()) continue; // the connection status is made when it is asked for
                const Bytes answer =
                    Packet{address, SettingValue, join({u16(setting.id), setting.value})}.bytes();
                wq_deque in, out;
                in.assign(answer.begin(), answer.end());
                WQPacket packet;
                ASSERT_EQ(packet.deserialize(in), WQPacket::kRead);
                packet.serialize(out);
                EXPECT_EQ(toHex({out.begin(), out.end()}), toHex(answer))
                    << model.product << ", " << node.name;
            }
}

} // namespace
