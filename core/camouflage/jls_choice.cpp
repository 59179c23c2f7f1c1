#include "camouflage/jls_choice.h"

#include <algorithm>
#include <utility>

#include "base/byte_reader.h"
#include "camouflage/jls.h"
#include "tls13/certificate.h"
#include "tls13/writer.h"

namespace torvale {
namespace {

bool lists(Bytes numbers, uint16_t wanted) {
    ByteReader left(numbers);
    while (!left.left().empty())
        if (left.big(2) == wanted) return true;
    return false;
}

bool is_meant(const JlsListener& options, const ClientHello& hello) {
    const auto name = hello.server_name();
    return options.server_name.empty() || (name && as_text(*name) == options.server_name);
}

// The client's favourite, unless this machine is slow at it.
const RecordSuite* choose_suite(Bytes offered) {
    constexpr uint16_t kChaCha20 = 0x1303;
    if (Aead::fastest() == Aead::Kind::ChaCha20Poly1305 && lists(offered, kChaCha20))
        return RecordSuite::find(0x0304, kChaCha20);
    ByteReader left(offered);
    while (!left.left().empty())
        if (const auto* suite = RecordSuite::find(0x0304, uint16_t(left.big(2)))) return suite;
    return nullptr;
}

// Absent: the two can't agree.
std::optional<std::string> choose_alpn(const std::vector<std::string>& known,
                                       const std::vector<std::string_view>& offered) {
    const auto has = [](const auto& names, std::string_view name) {
        return std::ranges::find(names, name) != names.end();
    };
    if (offered.empty() || known.empty()) return "";
    for (const std::string& name : known)
        if (has(offered, name)) return name;
    if (has(known, "h2") && has(offered, "http/1.1")) return "";
    return {};
}

}  // namespace

std::optional<JlsChoice> JlsChoice::make(const JlsListener& options, const ClientHello& hello) {
    const Bytes no_compression = hello.compressions;
    if (!hello.extensions.are_sound() || !hello.offers(0x0304) || no_compression.size() != 1 ||
        no_compression[0] != 0 || !is_meant(options, hello))
        return {};
    const auto user = std::ranges::find_if(
        options.users, [&](const Credential& user) { return is_proven_jls(user, hello.message); });
    if (user == options.users.end()) return {};

    const auto signatures = hello.extensions.find(HelloExtension::SignatureAlgorithms);
    const auto* suite = choose_suite(hello.suites);
    auto alpn = choose_alpn(options.alpn, hello.protocols());
    if (!suite || !alpn || !signatures || !lists(*signatures, kEcdsaP256Sha256)) return {};
    for (const auto group : {KeyGroup::X25519MlKem768, KeyGroup::X25519, KeyGroup::P256}) {
        const auto offered = hello.key_share(group);
        if (!offered) continue;
        auto share = answer_share(group, *offered);
        if (!share) return {};
        return JlsChoice{*user, suite, group, std::move(*share), std::move(*alpn)};
    }
    return {};
}

std::vector<uint8_t> JlsChoice::write_hello(const ClientHello& client) const {
    TlsWriter out;
    out.number(1, uint8_t(HandshakeType::ServerHello));
    out.block(3, [&] {
        out.number(2, 0x0303);
        out.room(32);
        out.block(1, client.session_id);
        out.number(2, suite->code);
        out.number(1, 0);
        out.block(2, [&] {
            out.number(2, uint16_t(HelloExtension::SupportedVersions));
            out.block(2, [&] { out.number(2, 0x0304); });
            out.number(2, uint16_t(HelloExtension::KeyShare));
            out.block(2, [&] {
                out.number(2, uint16_t(group));
                out.block(2, share.share);
            });
        });
    });
    std::vector<uint8_t> hello = out.take();
    prove_jls(user, hello);
    return hello;
}

std::vector<uint8_t> JlsChoice::write_extensions(const ClientHello& client,
                                                 std::optional<Bytes> quic_parameters) const {
    TlsWriter out;
    if (!alpn.empty()) {
        out.number(2, uint16_t(HelloExtension::Alpn));
        out.block(2, [&] { out.block(2, [&] { out.block(1, as_bytes(alpn)); }); });
    }
    if (quic_parameters) {
        out.number(2, uint16_t(HelloExtension::QuicParameters));
        out.block(2, *quic_parameters);
    }
    if (client.server_name()) out.number(4, 0);  // it is taken
    return out.take();
}

}  // namespace torvale
