#include <algorithm>

#include "proxy/openvpn/control_channel.h"
#include "proxy/openvpn/data_channel.h"
#include "proxy/openvpn/lzo.h"
#include "proxy/openvpn/push_reply.h"

using namespace torvale;
using namespace torvale::openvpn;

// What a server or a stranger sends: control packets without a wrap, data packets whose seal is
// known to the fuzzer, texts, and what claims to be compressed.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const Bytes input(data, size);
    std::string text(as_text(input));
    for (;;) {
        const auto message = take_message(text);
        if (!message || !*message) break;
    }
    text = as_text(input);
    (void)KeyExchange().finish(text, {}, {});
    (void)decompress_lzo(input, 65535);

    static const WrapKeys keys;
    ControlChannel channel(keys, true);
    channel.open({});
    DataKey chained(KeyBlock(), {size_t{16}}, Hash::Md5, {}, 0);
    DataKey combined(KeyBlock(), {Aead::Kind::Aes128Gcm}, Hash::Md5, {}, 0);
    Bytes left = input;
    while (!left.empty()) {
        const size_t length = std::min<size_t>(left[0], left.size() - 1);
        std::vector<uint8_t> packet(left.begin() + 1, left.begin() + 1 + ptrdiff_t(length));
        left = left.subspan(1 + length);
        channel.receive(packet, {});
        if (channel.renewal()) channel.begin_renewal({});
        if (packet.empty()) continue;
        auto copy = packet;
        (void)chained.open(copy);
        (void)combined.open(packet);
    }
    channel.serve({});
    (void)channel.take_packets();
    return 0;
}
