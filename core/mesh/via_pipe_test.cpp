#include "mesh/via_pipe.h"

#include <gtest/gtest.h>

#include "async/runtime.h"
#include "mesh/node_abi.h"

namespace torvale::mesh {
namespace {

struct PipeTest {
    explicit PipeTest(bool is_datagrams)
        : pipe(std::make_shared<ViaPipe>(Loop::here(), is_datagrams, 1,
                                         [this](uint32_t events) { woken |= events; })) {}

    ptrdiff_t write(size_t size, std::string_view to = {}) const {
        const std::vector<uint8_t> data(size, 'x');
        return pipe->write(data, to);
    }
    std::string read(size_t capacity, size_t address_capacity = 64) {
        std::vector<uint8_t> data(capacity);
        std::vector<char> address(address_capacity);
        size_t length = 0;
        const ptrdiff_t count = pipe->read(data, address, length);
        sender = {address.data(), length};
        if (count < 0) return count == kViaNotYet ? "not yet" : "over";
        return {reinterpret_cast<char*>(data.data()), size_t(count)};
    }
    void receive(std::string_view text) const {
        pipe->receive(
            {Buffer::copy_of(as_bytes(text)), SocketAddress{*IpAddress::parse("192.0.2.7"), 53}});
    }

    uint32_t woken = 0;
    std::string sender;
    std::shared_ptr<ViaPipe> pipe;
};

TEST(ViaPipe, CarriesAStream) {
    Runtime().run([]() -> Task<> {
        PipeTest test(false);
        EXPECT_EQ(test.pipe->poll_ready(), kViaNotYet);
        EXPECT_EQ(test.read(1), "not yet");
        test.pipe->connected();
        EXPECT_EQ(test.woken, kReadable | kWritable);
        EXPECT_EQ(test.pipe->poll_ready(), 0);

        EXPECT_EQ(test.write(5000), 4096);
        EXPECT_EQ(test.write(904), kViaNotYet);
        test.woken = 0;
        EXPECT_EQ((co_await test.pipe->next_to_send())->data.size(), 4096);
        EXPECT_EQ(test.write(904), kViaNotYet);  // it's still on its way
        test.pipe->sent();
        EXPECT_EQ(test.woken, kWritable);
        EXPECT_EQ(test.write(904), 904);

        test.receive("0123456789");
        EXPECT_EQ(test.read(4), "0123");
        EXPECT_EQ(test.read(40), "456789");
        test.pipe->end_receiving();
        EXPECT_EQ(test.read(4), "");
        EXPECT_EQ(test.read(4), "");

        test.pipe->close();  // what was written leaves all the same
        EXPECT_EQ((co_await test.pipe->next_to_send())->data.size(), 904);
        EXPECT_FALSE(co_await test.pipe->next_to_send());
        EXPECT_EQ(test.pipe->poll_ready(), kViaClosed);
    }());
}

TEST(ViaPipe, CarriesDatagrams) {
    Runtime().run([]() -> Task<> {
        PipeTest test(true);
        test.pipe->connected();
        EXPECT_EQ(test.write(1, "192.0.2.7"), kViaFailed);
        EXPECT_EQ(test.write(4097, "192.0.2.7:53"), 4097);  // lost
        EXPECT_EQ(test.write(7, "[2001:db8::1]:53"), 7);
        EXPECT_EQ(test.write(7, "192.0.2.7:53"), kViaNotYet);
        EXPECT_EQ((co_await test.pipe->next_to_send())->address->text(), "[2001:db8::1]:53");
        test.pipe->sent();

        test.receive("whole");
        EXPECT_EQ(test.read(3), "who");
        EXPECT_EQ(test.sender, "192.0.2.7:53");
        EXPECT_EQ(test.read(3), "not yet");  // the rest is lost
        test.receive("next");
        EXPECT_EQ(test.read(9, 5), "next");
        EXPECT_EQ(test.sender, "");

        test.pipe->swallow(true);
        EXPECT_EQ(test.write(9, "192.0.2.7:53"), 9);
        test.pipe->fail();
        EXPECT_FALSE(co_await test.pipe->next_to_send());
        EXPECT_EQ(test.write(9, "192.0.2.7:53"), kViaFailed);
    }());
}

}  // namespace
}  // namespace torvale::mesh
