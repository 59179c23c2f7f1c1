#include <algorithm>

#include "proxy/wireguard/engine.h"

using namespace torvale;
using namespace torvale::wireguard;

// Datagrams of strangers, one behind the other with its length in front, in both disguises; and the
// texts of profiles.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const Bytes input(data, size);
    (void)parse_packet_template(as_text(input));
    (void)parse_packet_template_v3(as_text(input));

    static const auto key = X25519PrivateKey::generate();
    static const auto peer = X25519PrivateKey::generate().public_key();
    static const SocketAddress from{*IpAddress::parse("192.0.2.1"), 1};
    static const auto newest = [] {
        auto settings = std::make_shared<DisguiseSettings>();
        settings->is_version_3 = settings->has_trailers = true;
        settings->prefix = {12, 12, 12, 12};
        settings->header_key.emplace();
        return settings;
    }();
    for (const auto& disguise : {std::shared_ptr<const DisguiseSettings>(), {newest}}) {
        Engine engine({key, {{.server = from, .public_key = peer}}, {}, 1408, disguise}, {}, {});
        engine.set_endpoint(0, from);
        Bytes left = input;
        while (!left.empty()) {
            const size_t length = std::min<size_t>(left[0], left.size() - 1);
            std::vector<uint8_t> datagram(left.begin() + 1, left.begin() + 1 + ptrdiff_t(length));
            (void)engine.receive(datagram, from, {});
            left = left.subspan(1 + length);
        }
        engine.serve({});
    }
    return 0;
}
