#include "proxy/masque/settings.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/base64.h"
#include "base/byte_reader.h"
#include "base/number.h"
#include "base/text.h"
#include "http/url.h"
#include "quic/controllers.h"
#include "vpn/outbound.h"

namespace torvale::masque {
namespace {

// Nodes for a service of one's own name these; there is no other one.
constexpr std::string_view kUsualServerName = "masque.invalid";
constexpr std::string_view kUsualUri = "https://masque.invalid";

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidInput, std::move(message));
}

// What one element of a DER structure holds, cut off the front. Empty: there is none of this type.
Bytes take_element(Bytes& der, uint8_t type) {
    if (der.size() < 2 || der[0] != type) return {};
    size_t header = 2, size = der[1];
    if (size & 0x80) {
        const size_t length = size & 0x7F;
        if (length == 0 || length > 4 || der.size() < 2 + length) return {};
        size = 0;
        for (const uint8_t byte : der.subspan(2, length))
            size = size << 8 | byte;
        header += length;
    }
    if (der.size() - header < size) return {};
    const Bytes content = der.subspan(header, size);
    der = der.subspan(header + size);
    return content;
}

constexpr uint8_t kInteger = 2, kObject = 6, kSequence = 0x30;

bool holds_curve(Bytes key) {
    using namespace std::string_view_literals;
    // P-256, P-384 and P-521, each as its name in DER.
    for (const auto curve : {"\x06\x08\x2a\x86\x48\xce\x3d\x03\x01\x07"sv,
                             "\x06\x05\x2b\x81\x04\x00\x22"sv, "\x06\x05\x2b\x81\x04\x00\x23"sv})
        if (as_text(key).contains(curve)) return true;
    return false;
}

Result<std::string> read_private_key(const std::string& text) {
    const auto der = from_base64(text);
    if (!der) return fail(der.error().while_doing("masque TLS"));
    Bytes rest = *der;
    Bytes key = take_element(rest, kSequence);
    const Bytes whole = key;
    const Bytes version = take_element(key, kInteger);
    if (version.size() != 1 || version[0] > 1)
        return refuse("masque TLS: unknown or invalid key format");
    if (version[0] != 1 || !holds_curve(whole))
        return refuse("masque private key must be SEC1 ECDSA");
    constexpr size_t kLine = 64;
    std::string pem = "-----BEGIN EC PRIVATE KEY-----\n";
    const std::string body = to_base64(*der);
    for (size_t at = 0; at < body.size(); at += kLine)
        pem += body.substr(at, kLine) + "\n";
    return pem + "-----END EC PRIVATE KEY-----\n";
}

Result<std::string> read_public_key(const std::string& text) {
    using namespace std::string_view_literals;
    constexpr auto kEllipticCurve = "\x2a\x86\x48\xce\x3d\x02\x01"sv;
    const auto der = from_base64(text);
    if (!der) return fail(der.error().while_doing("masque TLS"));
    Bytes rest = *der;
    Bytes key = take_element(rest, kSequence);
    Bytes algorithm = take_element(key, kSequence);
    const Bytes name = take_element(algorithm, kObject);
    if (name.empty()) return refuse("masque TLS: no public key");
    if (as_text(name) != kEllipticCurve)
        return refuse("masque public key must be ECDSA SubjectPublicKeyInfo");
    return std::string(as_text(*der));
}

Result<Endpoint> read_endpoint(std::string_view uri) {
    if (uri.empty()) uri = kUsualUri;
    const auto parts = split_once(uri, "://");
    if (uri.find_first_of("{}") != uri.npos || !parts ||
        !is_one_of(to_lower(parts->first), {"http", "https"}))
        return refuse("masque requires a fixed HTTP URI");
    const auto url = http::Url::parse(uri);
    if (!url) return fail(url.error().while_doing("masque URI"));
    const std::string_view rest = parts->second;
    return Endpoint{to_lower(parts->first), std::string(rest.substr(0, rest.find_first_of("/?#"))),
                    url->path};
}

Result<std::vector<IpAddress>> read_addresses(const MasqueOptions& options) {
    std::vector<IpAddress> addresses;
    for (const std::string* text : {&options.ip, &options.ipv6}) {
        if (text->empty()) continue;
        auto address = IpAddress::parse(*text);
        if (const auto network = IpNetwork::parse(*text); network && !address)
            address = network->address;
        if (!address) return refuse("masque invalid local address " + quote(*text));
        addresses.push_back(*address);
    }
    if (addresses.empty()) return refuse("masque missing local address");
    return addresses;
}

Result<std::vector<PlainDnsServer>> read_dns_servers(const MasqueOptions& options, Mode mode) {
    std::vector<PlainDnsServer> servers;
    if (!options.remote_dns) return servers;
    for (const std::string& text : options.dns) {
        const auto server = parse_plain_dns_server(text);
        if (!server) return refuse("MASQUE remote DNS requires a literal UDP/TCP server: " + text);
        servers.push_back(*server);
    }
    const bool has_udp = std::ranges::any_of(
        servers, [](const PlainDnsServer& server) { return server.network == Network::Udp; });
    if (mode == Mode::Connections && has_udp)
        return refuse("MASQUE L4 remote DNS requires tcp:// servers");
    return servers;
}

quic::TransportOptions transport_of(const MasqueOptions& options) {
    quic::TransportOptions transport{.keep_alive = std::chrono::seconds(30), .id_size = 20};
    transport.controller = quic::find_controller(
        options.congestion_controller, options.congestion_window ? options.congestion_window : 32,
        options.bbr_profile);
    return transport;
}

}  // namespace

std::string Endpoint::authority_with_port() const {
    const size_t colon = authority.rfind(':');
    if (colon != authority.npos &&
        parse_written_number<uint16_t>(std::string_view(authority).substr(colon + 1)))
        return authority;
    return authority + ":443";
}

Result<VpnSettings> read_settings(const MasqueOptions& options) {
    constexpr size_t kUsualMtu = 1280;
    constexpr size_t kLeastMtu = 40;
    constexpr size_t kMostMtu = 65535;
    const Mode mode = options.network == "h2"           ? Mode::Http2
                      : options.network == "h3-l4proxy" ? Mode::Connections
                                                        : Mode::Http3;
    std::string key = TRY(read_private_key(options.private_key));
    std::string server_key = TRY(read_public_key(options.public_key));
    masque::Endpoint endpoint = TRY(read_endpoint(options.uri));
    std::vector<IpAddress> addresses;
    if (mode != Mode::Connections) addresses = TRY(read_addresses(options));
    const size_t mtu = options.mtu ? options.mtu : kUsualMtu;
    if (mtu < kLeastMtu || mtu > kMostMtu) return refuse("masque MTU must fit an IP packet");
    const auto congestion = read_stack_controller(options.stack_congestion_controller);
    if (!congestion) return refuse("invalid MASQUE IP stack congestion controller");
    return VpnSettings{
        .mode = mode,
        .server = Address::from_host_port(options.server.server, options.server.port),
        .tls = {.server_name = options.server_name.empty() ? std::string(kUsualServerName)
                                                           : options.server_name,
                .public_key = std::move(server_key),
                .skip_cert_verify = options.skip_cert_verify,
                .alpn = {mode == Mode::Http2 ? "h2" : "h3"},
                .client_key = std::move(key),
                .certifies_itself = true},
        .endpoint = std::move(endpoint),
        .addresses = std::move(addresses),
        .mtu = mtu,
        .handshake_limit = options.handshake_timeout,
        .transport = transport_of(options),
        .congestion = *congestion,
        .dns_servers = TRY(read_dns_servers(options, mode))};
}

}  // namespace torvale::masque
