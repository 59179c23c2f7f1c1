#include "net/buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace torvale {
namespace {

TEST(Buffer, HeadersAndTrailersGoAroundThePayload) {
    struct Case {
        size_t payload, head, tail;
        bool fits;
    };
    for (const Case& c : {Case{100, 20, 16, true}, Case{100, 0, 0, true},
                          Case{Buffer::kMaxDatagram, Buffer::kDatagramHeadRoom, 0, true},
                          Case{Buffer::kMaxDatagram, 0, 0, false}}) {
        Buffer buffer = Buffer::take(c.payload, c.head, c.tail);
        ASSERT_EQ(buffer.free_space().size(), c.payload);
        std::ranges::fill(buffer.free_space(), 7);
        buffer.fill(c.payload);
        const auto header = buffer.prepend(20);
        ASSERT_EQ(header.size(), c.fits ? 20u : 0u) << c.payload;
        std::ranges::fill(header, 1);
        const auto trailer = buffer.append(c.fits ? 8 : 20);
        std::ranges::fill(trailer, 2);
        const Bytes data = buffer.data();
        EXPECT_EQ(data.size(), c.payload + header.size() + trailer.size());
        EXPECT_EQ(std::ranges::count(data, 7), c.payload);
        if (c.fits) EXPECT_TRUE(data.front() == 1 && data.back() == 2);
    }
}

TEST(Buffer, StorageIsReusedUnlessMemoryIsShort) {
#if !__has_feature(address_sanitizer)
    const uint8_t* first = Buffer::take(5000).free_space().data();
    EXPECT_EQ(Buffer::take(6000).free_space().data(), first);
#endif
    BufferPool::release_idle();
    BufferPool::set_pressure(1);
    std::vector<Buffer> many;
    for (int i = 0; i < 1000; ++i)
        many.push_back(Buffer::take(Buffer::kStreamRead));
    many.clear();
    BufferPool::set_pressure(0);
    EXPECT_EQ(BufferPool::idle_bytes(), 0u);
}

}  // namespace
}  // namespace torvale
