#include "tls13/server_hello.h"

#include <algorithm>
#include <array>

#include "base/byte_reader.h"

namespace torvale {
namespace {

// The random of a server that wants another hello.
constexpr std::array<uint8_t, 32> kAsksAgain = {
    0xcf, 0x21, 0xad, 0x74, 0xe5, 0x9a, 0x61, 0x11, 0xbe, 0x1d, 0x8c, 0x02, 0x1e, 0x65, 0xb8, 0x91,
    0xc2, 0xa2, 0x11, 0x16, 0x7a, 0xbb, 0x8c, 0x5e, 0x07, 0x9e, 0x09, 0xe2, 0xc8, 0xa8, 0x33, 0x9c};

std::unexpected<Error> refuse(const char* why) {
    return fail(ErrorKind::InvalidData, why);
}

struct Fields {
    uint16_t version;
    Bytes random, session_id;
    uint16_t suite;
    uint8_t compression;
    HelloExtensions extensions;

    bool choose_tls13() const {
        const auto chosen = extensions.find(HelloExtension::SupportedVersions);
        return chosen && std::ranges::equal(*chosen, std::array<uint8_t, 2>{3, 4});
    }
};

Result<Fields> read_fields(Bytes message) {
    ByteReader whole(message);
    if (HandshakeType(whole.byte()) != HandshakeType::ServerHello)
        return refuse("expected ServerHello");
    ByteReader body(whole.block(3));
    const auto version = uint16_t(body.big(2));
    const Bytes random = body.bytes(32), session_id = body.block(1);
    const auto suite = uint16_t(body.big(2));
    const uint8_t compression = body.byte();
    const HelloExtensions extensions(body.block(2));
    if (!whole.is_done() || !body.is_done()) return refuse("truncated tls message");
    if (!extensions.are_sound()) return refuse("malformed ServerHello");
    return Fields{version, random, session_id, suite, compression, extensions};
}

}  // namespace

bool ServerHello::is_tls13(Bytes message) {
    const auto fields = read_fields(message);
    return fields && fields->choose_tls13();
}

Result<ServerHello> ServerHello::read(Bytes message) {
    const Fields fields = TRY(read_fields(message));
    const auto& [version, random, session_id, suite, compression, extensions] = fields;
    if (version != 0x0303) return refuse("unexpected ServerHello version");
    if (std::ranges::equal(random, kAsksAgain)) return refuse("HelloRetryRequest is not supported");
    if (compression != 0) return refuse("invalid ServerHello compression");

    const auto found = extensions.find(HelloExtension::KeyShare);
    if (!found) return refuse("ServerHello has no key share");
    if (!fields.choose_tls13()) return refuse("server did not negotiate TLS 1.3");
    ByteReader share(*found);
    const auto group = KeyGroup(share.big(2));
    const Bytes key = share.block(2);
    if (!share.is_done()) return refuse("truncated tls message");
    return ServerHello{message, random.first<32>(), session_id, suite, group, key, extensions};
}

}  // namespace torvale
