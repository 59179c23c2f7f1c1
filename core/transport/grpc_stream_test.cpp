#include "transport/grpc_stream.h"

#include <gtest/gtest.h>

#include "net/testing.h"

namespace torvale {
namespace {

using namespace std::string_literals;
using testing::must;

TEST(GrpcStream, ReadsWhatAnotherSideSends) {
    struct Case {
        std::string bytes;
        std::string read;
        std::string error;
    };
    const Case cases[] = {
        {"\0\0\0\0\4\x0a\2hi"s + "\0\0\0\0\3\x0a\1!"s, "hi!", ""},
        {"\0\0\0\0\0"s + "\0\0\0\0\2\x0a\0"s + "\0\0\0\0\7\x0a\2hi\x12\1?"s, "hi", ""},
        {"\0\0\0\0\5\x0a\x82\0hi"s, "hi", ""},  // a longer number than it has to be
        {"\0\0\0\0\4\x0a\2h"s, "h", "early eof"},
        {"\0\0\0"s, "", "early eof"},
        {"\1\0\0\0\4\x0a\2hi"s, "", "compressed gRPC message"},
        {"\0\0\0\0\4\x12\2hi"s, "", "unexpected protobuf tag in gRPC message"},
        {"\0\0\0\0\1\x0a"s, "", "gRPC message ends inside its length"},
        {"\0\0\0\0\4\x0a\3hi"s, "", "invalid length"},
        {"\0\0\0\0\x20\x0a"s + std::string(10, '\xff'), "", "invalid length"},
    };
    for (const Case& c : cases)
        for (const size_t piece : {size_t{1}, SIZE_MAX})
            Runtime().run([](const Case* c, size_t piece) -> Task<> {
                GrpcStream stream(std::make_unique<testing::ScriptedStream>(c->bytes, piece));
                const auto [read, error] = co_await testing::read_until_error(&stream);
                EXPECT_EQ(read, c->read);
                EXPECT_EQ(error, c->error);
            }(&c, piece));
}

TEST(GrpcStream, ReadsWhatItWrites) {
    Runtime().run([]() -> Task<> {
        for (const size_t length : {1, 127, 128, 16'383, 16'384, 300'000}) {
            auto below = std::make_unique<testing::ScriptedStream>("");
            const std::string& written = below->written;
            GrpcStream writer(std::move(below));
            const std::string text(length, 'x');
            must(co_await writer.write(as_bytes(text)));
            GrpcStream reader(std::make_unique<testing::ScriptedStream>(written, 1000));
            EXPECT_TRUE(co_await testing::read_all(&reader) == text) << length;
        }
    }());
}

}  // namespace
}  // namespace torvale
