/*
 * Reads the section of an openvpn node into OpenVpnOptions and throws OptionError for values that
 * it refuses. read_openvpn_options goes through the keys with small readers that each check one
 * value, and then check_keys looks at certificates, keys and username together. Names of
 * protocols, ciphers and hashes are evened out in case and surrounding spaces before they are
 * compared, and a missing proto, cipher or auth gets a default.
 */
#include "proxy/openvpn/node.h"

#include <fmt/format.h>

#include "base/text.h"
#include "options/duration.h"

namespace torvale {
namespace {

Endpoint read_remote(SectionReader& reader) {
    Endpoint server = read_endpoint(reader);
    // Trimmed before the check, so a host of nothing but spaces counts as missing.
    server.server = std::string(trim(server.server));
    if (server.port == 0 || server.server.empty())
        throw OptionError("openvpn config requires remote host and port");
    return server;
}

Network read_proto(SectionReader& reader) {
    const std::string proto = to_lower(trim(reader.text("proto")));
    // The forms with a 4 give the same Network as those without, so the 4 itself isn't kept.
    if (is_one_of(proto, {"", "udp", "udp4"})) return Network::Udp;
    if (is_one_of(proto, {"tcp", "tcp4", "tcp-client", "tcp4-client"})) return Network::Tcp;
    throw OptionError("'proto': unsupported openvpn proto, only udp and tcp are supported");
}

void check_dev(SectionReader& reader) {
    if (!is_one_of(to_lower(trim(reader.text("dev"))), {"", "tun"}))
        throw OptionError("'dev': unsupported openvpn dev, only dev tun is supported");
}

std::string read_cipher(SectionReader& reader) {
    // Normalized first, so the list below needs one spelling of each: an empty cipher passes as
    // AES-128-GCM, and aes-cbc as AES-128-CBC.
    std::string cipher = normalize_openvpn_cipher(reader.text("cipher"));
    if (!is_one_of(cipher, {"AES-128-GCM", "AES-192-GCM", "AES-256-GCM", "AES-128-CBC",
                            "AES-192-CBC", "AES-256-CBC", "CHACHA20-POLY1305"}))
        throw OptionError("'cipher': unsupported openvpn cipher");
    return cipher;
}

std::string read_auth(SectionReader& reader) {
    std::string auth = to_upper(trim(reader.text("auth")));
    if (auth.empty()) return "SHA256";
    // Returned early because the list below knows only the spelling without a hyphen.
    if (auth == "SHA-1") return "SHA1";
    if (!is_one_of(auth, {"MD5", "SHA1", "SHA256", "SHA384", "SHA512"}))
        throw OptionError("'auth': unsupported openvpn auth");
    return auth;
}

std::optional<uint8_t> read_key_direction(SectionReader& reader) {
    const std::string direction = reader.text("key-direction");
    // A missing direction stays absent, apart from an explicit 0.
    if (direction.empty()) return {};
    if (direction == "0") return 0;
    if (direction == "1") return 1;
    throw OptionError(
        "'key-direction': unsupported openvpn key-direction, only '1' and '0' are supported");
}

std::chrono::seconds read_seconds(SectionReader& reader, std::string_view key,
                                  std::string_view label) {
    const auto seconds = reader.number<int64_t>(key);
    if (seconds < 0) throw OptionError(fmt::format("openvpn {} must be non-negative", label));
    return to_duration<std::chrono::seconds>(seconds);
}

void check_keys(const OpenVpnOptions& options) {
    // Blank text counts as unset, so a ca or key made of spaces doesn't pass for one.
    auto is_set = [](std::string_view text) { return !trim(text).empty(); };
    const bool certificate = is_set(options.certificate), key = is_set(options.key);
    if (is_set(options.tls_auth) && is_set(options.tls_crypt))
        throw OptionError("openvpn tls-auth and tls-crypt are mutually exclusive");
    if (is_set(options.tls_crypt_v2) && (is_set(options.tls_auth) || is_set(options.tls_crypt)))
        throw OptionError("openvpn tls-crypt-v2 is mutually exclusive with tls-auth and tls-crypt");
    if (!is_set(options.ca)) throw OptionError("openvpn config requires inline <ca> block");
    // Both or neither: one alone is refused even when a username is given.
    if (certificate != key)
        throw OptionError(
            "openvpn cert and key must both be set when using client certificate auth");
    // A username is enough without a password, and it may also go along with a certificate.
    if (!certificate && !is_set(options.username))
        throw OptionError("openvpn requires either cert+key or username (auth-user-pass)");
}

}  // namespace

std::string normalize_openvpn_cipher(std::string_view name) {
    std::string cipher = to_upper(trim(name));
    if (cipher.empty()) return "AES-128-GCM";
    if (cipher == "AES-CBC") return "AES-128-CBC";
    // An unknown name comes back in capitals and not as an error; refusing it is left to the
    // caller, as read_cipher does.
    return cipher;
}

std::shared_ptr<const NodeOptions> read_openvpn_options(SectionReader& reader) {
    OpenVpnOptions options;
    options.server = read_remote(reader);
    options.network = read_proto(reader);
    check_dev(reader);
    options.cipher = read_cipher(reader);
    options.auth = read_auth(reader);
    options.key_direction = read_key_direction(reader);
    // Asks for presence first, because here a given zero differs from no value, unlike in the
    // other durations.
    if (reader.has("tran-window"))
        options.transition_window = read_seconds(reader, "tran-window", "tran-window");
    // An entry may itself be a list: "AES-256-GCM:AES-128-GCM" gives two names. They are neither
    // normalized nor checked here.
    for (const std::string& ciphers : reader.texts("data-ciphers"))
        for (std::string_view cipher : Split(ciphers, ':'))
            options.data_ciphers.emplace_back(cipher);
    options.data_ciphers_fallback = reader.text("data-ciphers-fallback");
    // Other texts, such as "no", and an empty one leave compression off.
    options.comp_lzo = is_one_of(to_lower(trim(reader.text("comp-lzo"))), {"yes", "adaptive"});
    options.ca = reader.required_text("ca");
    options.certificate = reader.text("cert");
    options.key = reader.text("key");
    options.tls_auth = reader.text("tls-auth");
    options.tls_crypt = reader.text("tls-crypt");
    options.tls_crypt_v2 = reader.text("tls-crypt-v2");
    options.username = reader.text("username");
    options.password = reader.text("password");
    options.peer_info = reader.text_map("peer-info");
    options.ping = read_seconds(reader, "ping", "ping interval");
    options.ping_restart = read_seconds(reader, "ping-restart", "ping restart");
    options.handshake_timeout = read_seconds(reader, "handshake-timeout", "handshake timeout");
    options.mtu = reader.number<uint32_t>("mtu");
    const bool remote_dns = reader.flag("remote-dns-resolve");
    const auto dns = reader.limited_texts("dns", kServersAsked);
    options.stack_congestion_controller = read_stack_congestion(reader);
    // Only an explicit false is reported, since it has no effect; reading goes on all the same.
    if (const YamlValue* udp = reader.find("udp"); udp && *udp == YamlValue(false))
        reader.not_applied("udp", "an OpenVPN node always carries UDP, as in talvok");
    // Has to wait until the texts above are filled in, as its rules tie several of them together.
    check_keys(options);
    // Stays absent unless remote-dns-resolve is on and servers are listed, which keeps "nobody
    // resolves" apart from a list in which no server can be used.
    if (remote_dns && !dns.empty()) options.dns = choose_dns_servers(reader, dns);
    return std::make_shared<OpenVpnOptions>(std::move(options));
}

}  // namespace torvale
