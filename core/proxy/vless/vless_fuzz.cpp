/*
 * Feeds arbitrary bytes to the VLESS request parser and, when it accepts them, writes the request
 * out and parses that again. User, flow, command and destination have to survive the trip; a
 * difference or a failed write aborts, which the fuzzer reports as a crash.
 */
#include <cstdlib>

#include "net/testing.h"
#include "proxy/vless/protocol.h"

using namespace torvale;

namespace {

Task<> read_request(std::string_view said) {
    testing::ScriptedStream stream(said);
    StreamReader reader(stream);
    const auto request = co_await VlessRequest::read(&reader);
    // Input that the parser refuses is an ordinary outcome.
    if (!request) co_return;
    std::vector<uint8_t> written;
    if (!request->append_to(written)) std::abort();
    testing::ScriptedStream copy(as_text(written));
    StreamReader copy_reader(copy);
    const auto again = co_await VlessRequest::read(&copy_reader);
    if (!again || again->user != request->user || again->flow != request->flow ||
        again->command != request->command || again->destination != request->destination)
        std::abort();
}

}  // namespace

// What a server takes for a request can be written again, and is the same one then.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Runtime(0, Loop::Time::Virtual).run(read_request(as_text({data, size})));
    return 0;
}
