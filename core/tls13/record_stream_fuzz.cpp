#include <algorithm>

#include "async/runtime.h"
#include "net/testing.h"
#include "tls13/record_stream.h"

namespace torvale {
namespace {

// Whatever a peer seals, with the right keys or without, reading comes to an end. The input is a
// row of records, each led by how to seal it, its type and its length.
Task<> read(Bytes input) {
    const std::vector<uint8_t> secret(32, 1);
    const auto& suite = *RecordSuite::find(0x0304, 0x1301);
    const auto keys = [&] { return RecordProtection(suite, secret); };
    RecordProtection peer = keys();
    std::string wire;
    while (input.size() >= 3) {
        const Bytes content = input.subspan(3, std::min<size_t>(input.size() - 3, input[2]));
        if (input[0] % 8 == 0) {
            wire += as_text(content);
        } else {
            std::string record(peer.sealed_size(content.size(), input[0] % 8 - 1), 0);
            peer.seal(RecordType(input[1]), content,
                      {reinterpret_cast<uint8_t*>(record.data()), record.size()});
            wire += record;
        }
        if (input[0] >= 128) peer.renew();
        input = input.subspan(3 + content.size());
    }
    const auto end = wire.size() % 2 ? TlsSide::Client : TlsSide::Server;
    RecordStream stream(end, std::make_unique<testing::ScriptedStream>(wire), {keys(), keys()});
    for (;;) {
        const auto data = co_await stream.read();
        if (!data || data->empty()) break;
    }
    (void)co_await stream.write(as_bytes("a"));
}

}  // namespace
}  // namespace torvale

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    torvale::Runtime(0, torvale::Loop::Time::Virtual).run(torvale::read({data, size}));
    return 0;
}
