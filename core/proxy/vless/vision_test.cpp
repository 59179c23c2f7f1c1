#include "proxy/vless/vision.h"

#include <gmock/gmock.h>

namespace torvale {
namespace {

using testing::ElementsAre;

const Uuid kUser = *Uuid::parse("8d1a2b1c-97cb-4b3a-a6f0-3f2d7f0f1a11");

std::string hello(char kind, std::string_view version, char suite) {
    std::string text = std::string(1, kind) + std::string("\0\0\x50\3\3", 5) +
                       std::string(32, 'r') + '\x20' + std::string(32, 's') + '\x13' + suite +
                       std::string("\0\0\x06", 3) + std::string("\0\x2b\0\2", 4) +
                       std::string(version);
    return std::string("\x16\3\3\0", 4) + char(text.size()) + text;
}

std::string data_records(std::initializer_list<size_t> at, size_t size) {
    std::string data(size, 'x');
    for (const size_t offset : at)
        data.replace(offset, 3, "\x17\3\3");
    return data;
}

struct Written {
    std::vector<VisionHead> blocks;
    std::string text;  // of all blocks, and what was left behind them
    VisionCommand then = VisionCommand::Continue;
};

// Writes the data and reads it as the other side does.
Written write(VisionBlocks& blocks, VisionFilter& filter, std::string_view data, bool is_first) {
    Bytes payload = as_bytes(data);
    std::vector<uint8_t> wire;
    Written written;
    written.then = blocks.add(payload, filter, wire);
    for (Bytes left = wire; !left.empty(); is_first = false) {
        const VisionHead head = VisionHead::read(left, is_first ? &kUser : nullptr).value().value();
        written.blocks.push_back(head);
        written.text += as_text(left.subspan(head.length, head.content));
        left = left.subspan(head.length + head.content + head.padding);
    }
    written.text += as_text(payload);
    return written;
}

std::vector<size_t> sizes(const Written& written) {
    std::vector<size_t> sizes;
    for (const VisionHead& block : written.blocks)
        sizes.push_back(block.content);
    return sizes;
}

TEST(Vision, StopsSealingWhatIsSealed) {
    const struct {
        std::string server_hello;
        VisionCommand then;
    } cases[] = {
        {hello(2, "\3\4", 1), VisionCommand::Direct},
        {hello(2, "\3\4", 5), VisionCommand::End},  // its records need not look like others
        {hello(2, "\3\3", 1), VisionCommand::End},
    };
    for (const auto& [server_hello, then] : cases) {
        VisionFilter filter;
        VisionBlocks blocks(kUser);
        const std::string client_hello = hello(1, "\3\4", 1);
        const Written first = write(blocks, filter, client_hello, true);
        EXPECT_EQ(first.then, VisionCommand::Continue);
        EXPECT_EQ(first.text, client_hello);
        EXPECT_GE(first.blocks.at(0).content + first.blocks[0].padding, 900u);
        EXPECT_LT(first.blocks[0].content + first.blocks[0].padding, 1400u);

        filter.observe(as_bytes(server_hello));
        const std::string finished = data_records({0}, 80), data = data_records({0, 5000}, 10'000);
        const Written last = write(blocks, filter, finished, false);
        EXPECT_EQ(last.then, then);
        EXPECT_EQ(last.text, finished);
        EXPECT_EQ(sizes(last), std::vector<size_t>{80});
    }
}

TEST(Vision, SoonLeavesAloneWhatIsNoTls) {
    VisionFilter filter;
    VisionBlocks blocks(kUser);
    bool is_first = true;
    int count = 1;
    for (; write(blocks, filter, "hello", is_first).then == VisionCommand::Continue; ++count)
        is_first = false;
    EXPECT_EQ(count, 7);
}

TEST(Vision, CutsBeforeRecords) {
    const struct {
        std::string data;
        std::vector<size_t> sizes;
    } cases[] = {
        {"", {0}},
        {std::string(8170, 'x'), {8170}},
        {data_records({0, 5000}, 10'000), {5000, 5000}},
        {data_records({0, 8197, 16'394}, 20'000), {4096, 4096, 4096, 7712}},
    };
    for (const auto& [data, expected] : cases) {
        VisionFilter filter;
        VisionBlocks blocks(kUser);
        const Written written = write(blocks, filter, data, true);
        EXPECT_EQ(sizes(written), expected);
        EXPECT_TRUE(written.text == data);
        for (const VisionHead& block : written.blocks)
            EXPECT_TRUE(block.content < 900 || block.padding == 0);
    }
}

TEST(Vision, RefusesStrangeBlocks) {
    const std::string user(as_text(kUser.bytes));
    EXPECT_FALSE(VisionHead::read(as_bytes(user + std::string("\3\0\0\0\0", 5)), &kUser));
    EXPECT_FALSE(VisionHead::read(as_bytes(std::string(21, 0)), &kUser));
    EXPECT_EQ(VisionHead::read(as_bytes(user + std::string("\0\0\0\0", 4)), &kUser).value(),
              std::nullopt);
}

}  // namespace
}  // namespace torvale
