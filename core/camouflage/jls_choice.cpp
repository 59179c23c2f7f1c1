#include "camouflage/jls_choice.h"

#include <algorithm>
#include <utility>

#include "base/byte_reader.h"
#include "base/random.h"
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

// Absent: the two can't agree. QUIC can't do without.
std::optional<std::string> choose_alpn(const std::vector<std::string>& known,
                                       const std::vector<std::string_view>& offered,
                                       bool is_needed) {
    const auto has = [](const auto& names, std::string_view name) {
        return std::ranges::find(names, name) != names.end();
    };
    if (known.empty() || (offered.empty() && !is_needed)) return "";
    for (const std::string& name : known)
        if (has(offered, name)) return name;
    if (has(known, "h2") && has(offered, "http/1.1") && !is_needed) return "";
    return {};
}

}  // namespace

bool JlsChoice::is_possible(const JlsListener& options, const ClientHello& hello) {
    const Bytes no_compression = hello.compressions;
    return hello.extensions.are_sound() && hello.offers(0x0304) && no_compression.size() == 1 &&
           no_compression[0] == 0 && is_meant(options, hello);
}

std::optional<Credential> JlsChoice::find_user(const JlsListener& options, Bytes hello) {
    const auto user = std::ranges::find_if(
        options.users, [&](const Credential& user) { return is_proven_jls(user, hello); });
    return user == options.users.end() ? std::nullopt : std::optional(*user);
}

std::optional<std::expected<JlsChoice, JlsChoice::Refusal>> JlsChoice::make(
    const JlsListener& options, const ClientHello& hello, Carrier carrier, Credential user) {
    constexpr uint8_t kHandshakeFailure = 40, kIllegalParameter = 47, kMissingExtension = 109,
                      kNoProtocol = 120;
    constexpr KeyGroup kGroups[] = {KeyGroup::X25519MlKem768, KeyGroup::X25519, KeyGroup::P256};
    const auto refuse = [](uint8_t alert, const char* why) {
        return std::unexpected(Refusal{alert, why});
    };
    const auto* suite = choose_suite(hello.suites);
    if (!suite) return refuse(kHandshakeFailure, "JLS: no cipher suite supported by both sides");
    const auto group = std::ranges::find_if(
        kGroups, [&](KeyGroup known) { return hello.key_share(known).has_value(); });
    if (group == std::end(kGroups)) {
        const Bytes others =
            hello.extensions.find(HelloExtension::SupportedGroups).value_or(Bytes());
        if (std::ranges::any_of(kGroups,
                                [&](KeyGroup known) { return lists(others, uint16_t(known)); }))
            return {};
        return refuse(kHandshakeFailure, "JLS: no key exchange supported by both sides");
    }
    auto share = answer_share(*group, *hello.key_share(*group));
    if (!share) return refuse(kIllegalParameter, "JLS: invalid client key share");
    const bool is_quic = carrier == Carrier::Quic;
    auto alpn = choose_alpn(options.alpn, hello.protocols(), is_quic);
    if (!alpn) return refuse(kNoProtocol, "JLS: no matching application protocol");
    if (is_quic && !hello.extensions.find(HelloExtension::QuicParameters))
        return refuse(kMissingExtension, "JLS QUIC: missing quic_transport_parameters");
    const auto signatures = hello.extensions.find(HelloExtension::SignatureAlgorithms);
    if (!signatures || !lists(*signatures, kEcdsaP256Sha256))
        return refuse(kHandshakeFailure, "JLS: no usable signature algorithm");
    return JlsChoice{std::move(user), suite, *group, std::move(*share), std::move(*alpn)};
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

std::vector<uint8_t> write_jls_ticket(const RecordSuite& suite) {
    constexpr uint32_t kWeek = 604800;
    TlsWriter out;
    out.number(1, uint8_t(HandshakeType::NewSessionTicket));
    out.block(3, [&] {
        out.number(4, kWeek);
        fill_random(out.room(4));
        out.number(1, 0);
        out.block(2, [&] { fill_random(out.room(suite.hash == Hash::Sha384 ? 121 : 105)); });
        out.number(2, 0);
    });
    return out.take();
}

}  // namespace torvale
