#include "proxy/openvpn/settings.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <utility>

#include "base/base64.h"
#include "base/hex.h"
#include "base/text.h"
#include "tls/certified_key.h"
#include "tls/trust_store.h"
#include "vpn/outbound.h"

namespace torvale::openvpn {
namespace {

using StaticKey = Secret<256>;

constexpr size_t kHalf = 128;  // of a static key: a cipher's key, and a mark's from its middle on
constexpr size_t kMark = 64;

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidInput, std::move(message));
}

// As the program writes key files: hexadecimal lines between two marks, with comments.
Result<StaticKey> parse_static_key(std::string_view text, std::string_view name) {
    std::string digits;
    for (const std::string_view line : Split(text, '\n')) {
        const std::string_view bare = trim(line);
        if (!bare.starts_with('#') && !bare.starts_with("-----")) digits += bare;
    }
    const auto bytes = from_hex(digits);
    if (!bytes) return fail(bytes.error().while_doing(fmt::format("parse {} key", name)));
    StaticKey key;
    if (bytes->size() != key.size())
        return refuse(fmt::format("parse {} key: invalid static key length {}, expected {} bytes",
                                  name, bytes->size(), key.size()));
    std::ranges::copy(*bytes, key.begin());
    return key;
}

std::vector<uint8_t> cut(const StaticKey& key, size_t start, size_t size) {
    const Bytes part = Bytes(key).subspan(start, size);
    return {part.begin(), part.end()};
}

Secret<32> cut(const StaticKey& key, size_t start) {
    Secret<32> part;
    std::ranges::copy(Bytes(key).subspan(start, part.size()), part.begin());
    return part;
}

SigningKeys signing_keys(const StaticKey& key, Hash hash, std::optional<uint8_t> direction) {
    const size_t size = hmac_of(hash, {}, {}).length;
    const size_t outgoing = direction == 1 ? kHalf : 0;
    const size_t incoming = direction == 0 ? kHalf : 0;
    return {hash, cut(key, outgoing + kMark, size), cut(key, incoming + kMark, size)};
}

HidingKeys hiding_keys(const StaticKey& key) {
    return {.outgoing_cipher = cut(key, kHalf),
            .outgoing_mark = cut(key, kHalf + kMark),
            .incoming_cipher = cut(key, 0),
            .incoming_mark = cut(key, kMark)};
}

// The client's own key, and behind it the same once more as only the server can read it.
Result<HidingKeys> parse_client_key(std::string_view text) {
    constexpr std::string_view kBegin = "-----BEGIN OpenVPN tls-crypt-v2 client key-----";
    constexpr std::string_view kEnd = "-----END OpenVPN tls-crypt-v2 client key-----";
    const auto fault = [](std::string_view what) {
        return refuse(fmt::format("parse tls-crypt-v2 client key: {}", what));
    };
    const size_t begin = text.find(kBegin);
    const size_t end = text.find(kEnd, begin == text.npos ? begin : begin + kBegin.size());
    if (begin == text.npos || end == text.npos) return fault("invalid tls-crypt-v2 client PEM");
    std::string inside(text.substr(begin + kBegin.size(), end - begin - kBegin.size()));
    std::erase_if(inside, [](char c) { return std::string_view(" \t\r\n").contains(c); });
    const auto bytes = from_base64(inside);
    if (!bytes) return fault(bytes.error().text());
    StaticKey key;
    if (bytes->size() <= key.size()) return fault("tls-crypt-v2 client PEM missing wrapped key");
    const auto rest = std::ranges::copy_n(bytes->begin(), ptrdiff_t(key.size()), key.begin()).in;
    HidingKeys keys = hiding_keys(key);
    keys.wrapped_key.assign(rest, bytes->end());
    return keys;
}

Result<Hash> read_hash(const std::string& name) {
    for (const auto& [known, hash] : {std::pair("MD5", Hash::Md5),
                                      {"SHA1", Hash::Sha1},
                                      {"SHA256", Hash::Sha256},
                                      {"SHA384", Hash::Sha384},
                                      {"SHA512", Hash::Sha512}})
        if (name == known) return hash;
    return refuse("unsupported openvpn auth " + quote(name));
}

Result<WrapKeys> read_wrap(const OpenVpnOptions& options, Hash hash) {
    if (!options.tls_crypt_v2.empty()) return TRY(parse_client_key(options.tls_crypt_v2));
    if (!options.tls_crypt.empty())
        return hiding_keys(TRY(parse_static_key(options.tls_crypt, "tls-crypt")));
    if (!options.tls_auth.empty())
        return signing_keys(TRY(parse_static_key(options.tls_auth, "tls-auth")), hash,
                            options.key_direction);
    return WrapKeys();
}

Result<TlsClientOptions> read_tls(const OpenVpnOptions& options) {
    if (!TrustStore::of_alone(options.ca)) return refuse("parse openvpn ca certificate");
    TlsClientOptions tls{.server_name = "0.0.0.0", .authorities = options.ca};  // sends no name
    if (trim(options.certificate).empty()) return tls;
    // What stands here are the texts themselves, never the names of files.
    const auto refuse_its = [](const char* what, std::string_view why) {
        return refuse(fmt::format("openvpn client {}: {}", what, why));
    };
    auto chain = read_certificates(options.certificate);
    if (!chain) return refuse_its("certificate", chain.error().text());
    if (chain->empty()) return refuse_its("certificate", "no PEM");
    auto key = read_private_key(options.key);
    if (!key) return refuse_its("key", key.error().text());
    if (const auto both = CertifiedKey::make(*std::move(chain), *std::move(key)); !both)
        return refuse_its("certificate/key", both.error().text());
    tls.client_certificate = options.certificate;
    tls.client_key = options.key;
    return tls;
}

std::string options_text(const OpenVpnOptions& options, const std::string& cipher) {
    const bool is_long = is_one_of(cipher, {"AES-256-GCM", "AES-256-CBC", "CHACHA20-POLY1305"});
    return fmt::format(
        "V4,dev-type tun,link-mtu {},tun-mtu 1500,proto {},{}cipher {},auth {},keysize {},"
        "key-method 2,tls-client",
        options.comp_lzo ? 1544 : 1550, options.network == Network::Tcp ? "TCPv4_CLIENT" : "UDPv4",
        options.comp_lzo ? "comp-lzo," : "", cipher, options.auth, is_long ? 256 : 128);
}

std::string peer_info_text(const OpenVpnOptions& options, const std::vector<std::string>& ciphers) {
    std::vector<std::pair<std::string, std::string>> own(options.peer_info.begin(),
                                                         options.peer_info.end());
    std::ranges::sort(own);
    std::string version = "talvok-openvpn", others;
    for (const auto& [key, value] : own) {
        if (key == "IV_VER")
            version = value;
        else if (!is_one_of(key, {"IV_PROTO", "IV_CIPHERS"}) &&
                 !(options.comp_lzo && key == "IV_LZO"))
            others += fmt::format("{}={}\n", key, value);
    }
    return fmt::format("IV_VER={}\nIV_PROTO=22\n{}IV_CIPHERS={}\n{}", version,
                       options.comp_lzo ? "IV_LZO=1\n" : "", fmt::join(ciphers, ":"), others);
}

std::optional<std::chrono::seconds> if_set(std::chrono::seconds time) {
    if (time.count() == 0) return {};
    return time;
}

}  // namespace

Result<VpnSettings> read_settings(const OpenVpnOptions& options) {
    constexpr size_t kUsualMtu = 1500;
    constexpr size_t kLeastMtu = 1280;
    constexpr size_t kMostMtu = 65495;
    const Hash hash = TRY(read_hash(options.auth));
    CipherChoice ciphers{options.cipher, {}, options.data_ciphers_fallback};
    for (const std::string& name : options.data_ciphers)
        if (!trim(name).empty()) ciphers.data_ciphers.push_back(normalize_openvpn_cipher(name));
    const std::vector<std::string> offered =
        ciphers.data_ciphers.empty() ? std::vector{options.cipher} : ciphers.data_ciphers;
    TlsClientOptions tls = TRY(read_tls(options));
    WrapKeys wrap = TRY(read_wrap(options, hash));
    const auto congestion = TRY(read_stack_controller(options.stack_congestion_controller));
    if (options.dns && options.dns->empty())
        return fail(ErrorKind::Unsupported,
                    "none of the openvpn dns servers is a plain udp or tcp server");
    return VpnSettings{
        .server = Address::from_host_port(options.server.server, options.server.port),
        .network = options.network,
        .wrap = std::move(wrap),
        .tls = std::move(tls),
        .options = options_text(options, offered[0]),
        .peer_info = peer_info_text(options, offered),
        .credentials = {std::string(trim(options.username)), options.password},
        .ciphers = std::move(ciphers),
        .hash = hash,
        .has_compression = options.comp_lzo,
        .ping = if_set(options.ping),
        .ping_restart = if_set(options.ping_restart),
        .handshake_limit = if_set(options.handshake_timeout),
        .transition = options.transition_window.value_or(std::chrono::seconds(3600)),
        .mtu = options.mtu ? std::clamp<size_t>(options.mtu, kLeastMtu, kMostMtu) : kUsualMtu,
        .congestion = congestion,
        .dns_servers = options.dns.value_or(std::vector<PlainDnsServer>())};
}

}  // namespace torvale::openvpn
