#include "mesh/rx_ring.h"

#include <gtest/gtest.h>

#include <vector>

namespace torvale::mesh {
namespace {

// A ring as a library has it, with packets that tell their positions.
struct FakeRing {
    explicit FakeRing(uint32_t start) {
        ring.head = start;
        ring.tail = RxRing::kGeneration | start;
        for (uint32_t i = 0; i < kRxSlots; ++i)
            ring.slots[i] = {data[i].data(), lengths[i].data(), oversized[i].data()};
    }

    void add(uint32_t length) {
        const auto at = uint32_t(ring.tail);
        const uint32_t slot = at / kRxBatch % kRxSlots, i = at % kRxBatch;
        lengths[slot][i] = length;
        if (length <= kRxStride) data[slot][i * kRxStride] = uint8_t(at);
        ring.tail = (ring.tail & ~uint64_t{UINT32_MAX}) | uint32_t(at + 1);
    }

    RxRing ring{};
    std::vector<std::vector<uint8_t>> data{kRxSlots, std::vector<uint8_t>(kRxBatch* kRxStride)};
    std::vector<std::vector<uint32_t>> lengths{kRxSlots, std::vector<uint32_t>(kRxBatch)};
    std::vector<std::vector<const uint8_t*>> oversized{kRxSlots,
                                                       std::vector<const uint8_t*>(kRxBatch)};
};

int wake_ups = 0;

NodeLibrary library() {
    wake_ups = 0;
    NodeLibrary functions;
    functions.rx_space = [](int64_t) { ++wake_ups; };
    functions.rx_ring_release = [](RxRing*) {};
    return functions;
}

TEST(RxRing, GivesPacketsInOrder) {
    const NodeLibrary functions = library();
    FakeRing fake(UINT32_MAX - 1);  // the positions wrap in between
    RxRingReader reader(functions, 1, &fake.ring);
    const std::vector<uint8_t> large(kRxStride + 1, 7);
    fake.add(1);
    fake.add(kRxStride);
    fake.oversized[0][0] = large.data();
    fake.add(kRxStride + 1);
    fake.add(kRxStride + 1);  // lost: it has no place
    fake.add(5);
    std::vector<std::pair<size_t, uint8_t>> got;
    const auto take = [&](Bytes packet) { got.emplace_back(packet.size(), packet[0]); };
    EXPECT_TRUE(reader.drain(take));
    EXPECT_EQ(got, (std::vector<std::pair<size_t, uint8_t>>{
                       {1, 254}, {kRxStride, 255}, {kRxStride + 1, 7}, {5, 2}}));
    EXPECT_FALSE(reader.drain(take));

    EXPECT_TRUE(reader.park());
    EXPECT_EQ(fake.ring.core_parked, 1);
    fake.add(1);
    EXPECT_FALSE(reader.park());
    EXPECT_EQ(fake.ring.core_parked, 0);

    fake.ring.lib_parked = 1;
    reader.reset();
    EXPECT_FALSE(reader.drain(take));
    EXPECT_EQ(fake.ring.tail >> 32, 3);  // open again
    EXPECT_EQ(wake_ups, 1);
}

TEST(RxRing, LetsOthersHaveATurn) {
    const NodeLibrary functions = library();
    FakeRing fake(0);
    RxRingReader reader(functions, 1, &fake.ring);
    size_t count = 0;
    for (uint32_t i = 0; i < kRxBatch * kRxSlots; ++i)
        fake.add(1);
    const auto take_and_add = [&](Bytes) {
        ++count;
        fake.add(1);
    };
    EXPECT_TRUE(reader.drain(take_and_add));
    EXPECT_EQ(count, RxRingReader::kMostAtOnce);
}

}  // namespace
}  // namespace torvale::mesh
