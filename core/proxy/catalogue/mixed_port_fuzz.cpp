#include "proxy/catalogue/mixed_port.h"
#include "server/testing.h"

namespace torvale {
namespace {

using namespace testing;

Task<> serve(std::unique_ptr<Stream> stream, std::string answer) {
    (void)co_await stream->write(as_bytes(answer));
    (void)co_await stream->shutdown();
    (void)co_await hear_out(stream.get());
}

Task<> talk(std::string_view said, std::string_view answer) {
    Fixture fixture(serve_mixed, [answer](std::unique_ptr<Stream> stream) {
        return serve(std::move(stream), std::string(answer));
    });
    const auto client = fixture.connect();
    (void)co_await client->write(as_bytes(said));
    (void)co_await hear_out(client.get());
}

}  // namespace
}  // namespace torvale

// The first byte tells how much of the rest comes from the client. The server says what is left.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace torvale;
    if (size == 0) return 0;
    const std::string_view text = as_text({data + 1, size - 1});
    const size_t split = text.size() * (data[0] + 1) / 256;
    Runtime(0, Loop::Time::Virtual).run(talk(text.substr(0, split), text.substr(split)));
    return 0;
}
