#include "proxy/wireguard/settings.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "base/base64.h"
#include "base/number.h"
#include "base/text.h"
#include "proxy/wireguard/message.h"
#include "vpn/outbound.h"

namespace torvale::wireguard {
namespace {

using Header = DisguiseSettings::Header;

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidInput, std::move(message));
}

Result<Secret<32>> decode_key(std::string_view text, std::string_view label) {
    auto bytes = from_base64(trim(text));
    if (!bytes) return fail(bytes.error().while_doing(fmt::format("decode {}", label)));
    Secret<32> key;
    const bool is_right = bytes->size() == key.size();
    if (is_right) std::ranges::copy(*bytes, key.begin());
    wipe(*bytes);
    if (!is_right) return refuse(fmt::format("decode {}: key must be 32 bytes", label));
    return key;
}

Result<IpNetwork> read_network(std::string_view text) {
    if (const auto address = IpAddress::parse(text)) return IpNetwork::of_one(*address);
    const auto network = IpNetwork::parse(text);
    if (!network) return refuse(fmt::format("parse {}: no address or network", text));
    return *network;
}

Result<PeerSettings> read_peer(const WireGuardPeer& peer, size_t number,
                               const std::vector<IpAddress>& own) {
    PeerSettings settings{.server = Address::from_host_port(peer.server.server, peer.server.port)};
    const auto key =
        TRY(decode_key(peer.public_key, fmt::format("public key for peer {}", number)));
    std::ranges::copy(key, settings.public_key.begin());
    if (!peer.pre_shared_key.empty())
        settings.preshared_key =
            TRY(decode_key(peer.pre_shared_key, fmt::format("pre shared key for peer {}", number)));
    if (!peer.reserved.empty() && peer.reserved.size() != settings.reserved.size())
        return refuse(fmt::format("invalid reserved value for peer {}, required 3 bytes, got {}",
                                  number, peer.reserved.size()));
    std::ranges::copy(peer.reserved, settings.reserved.begin());
    for (const std::string& text : peer.allowed_ips)
        settings.allowed.push_back(TRY(read_network(text)));
    if (!settings.allowed.empty()) return settings;
    for (const auto family : {IpAddress::Family::V4, IpAddress::Family::V6})
        if (std::ranges::find(own, family, &IpAddress::family) != own.end())
            settings.allowed.push_back({IpAddress{family}, 0});
    return settings;
}

Result<std::vector<IpAddress>> read_own_addresses(const WireGuardOptions& options) {
    std::vector<IpAddress> addresses;
    for (const auto& [text, name] : {std::pair(&options.ip, "ip"), {&options.ipv6, "ipv6"}}) {
        if (text->empty()) continue;
        const auto network = read_network(*text);
        if (!network)
            return fail(network.error().while_doing(fmt::format("{} address parse error", name)));
        addresses.push_back(network->address);
    }
    if (addresses.empty()) return refuse("missing local address");
    return addresses;
}

// A key that gives everybody the same secret is none.
Result<> check_keys(const X25519PrivateKey& own, const std::vector<PeerSettings>& peers) {
    for (size_t i = 0; i < peers.size(); ++i) {
        if (!own.agree(peers[i].public_key))
            return refuse(fmt::format("wireguard device: the public key of peer {} is no key", i));
        const auto before = std::span(peers).first(i);
        if (std::ranges::find(before, peers[i].public_key, &PeerSettings::public_key) !=
            before.end())
            return refuse(
                fmt::format("wireguard device: peer {} has the public key of another", i));
    }
    return {};
}

Result<Header> read_header(std::string_view text) {
    const auto ends = split_once(text, "-").value_or(std::pair(text, text));
    const auto least = parse_written_number<uint32_t>(ends.first);
    const auto most = parse_written_number<uint32_t>(ends.second);
    if (!least || !most) return refuse(fmt::format("invalid header {}", quote(text)));
    if (*most < *least)
        return refuse(fmt::format("invalid header {}: min is above max", quote(text)));
    return Header{*least, *most};
}

bool overlap(std::array<Header, 4> headers) {
    std::ranges::sort(headers, {}, &Header::least);
    return std::ranges::adjacent_find(headers, [](const Header& a, const Header& b) {
               return b.least <= a.most;
           }) != headers.end();
}

Result<std::vector<PacketTemplate>> read_templates(std::span<const std::string> texts,
                                                   char letter) {
    std::vector<PacketTemplate> templates;
    for (size_t n = 0; n < texts.size(); ++n) {
        if (texts[n].empty()) continue;
        if (templates.size() != n)
            return refuse(fmt::format("{} packet index should be consecutive", letter));
        auto found = parse_packet_template(texts[n]);
        if (!found)
            return fail(found.error().while_doing(fmt::format("invalid {}{}", letter, n + 1)));
        templates.push_back(std::move(*found));
    }
    return templates;
}

Result<> check_junk(const DisguiseSettings& settings) {
    if (settings.most_junk >= settings.least_junk) return {};
    return refuse(fmt::format("jmax {} should be greater than jmin {}", settings.most_junk,
                              settings.least_junk));
}

Result<> read_version_3(const AmneziaOptions& options, DisguiseSettings& settings) {
    constexpr size_t kNonceSize = 12;  // it lies in the random bytes
    const auto is_set = [](const std::string& text) { return !text.empty(); };
    settings.is_version_3 = true;
    if (std::ranges::any_of(options.j, is_set)) return refuse("j1 to j3 are not part of version 3");
    if (options.itime != 0) return refuse("itime is not part of version 3");
    if (std::ranges::max(options.s) > 65535) return refuse("s1 to s4 should fit in 16 bits");
    if (settings.junk_count) TRY(check_junk(settings));
    for (size_t n = 0; n < options.h.size(); ++n)
        if (!options.h[n].empty()) settings.headers[n] = TRY(read_header(options.h[n]));
    if (overlap(settings.headers)) return refuse("headers must not overlap");
    if (!options.header_protection_key.empty()) {
        const auto key = from_base64(options.header_protection_key);
        if (!key) return fail(key.error().while_doing("decode header protection key"));
        if (key->size() != 32) return refuse("header-protection-key should be 32 bytes");
        if (std::ranges::min(options.s) < kNonceSize)
            return refuse(fmt::format("s1 to s4 should be at least {} to use header-protection-key",
                                      kNonceSize));
        std::ranges::copy(*key, settings.header_key.emplace().begin());
    }
    for (size_t n = 0; n < options.i.size(); ++n) {
        if (options.i[n].empty()) continue;
        auto found = parse_packet_template_v3(options.i[n]);
        if (!found)
            return fail(found.error().while_doing(fmt::format("failed to parse i{}", n + 1)));
        if (!found->parts.empty()) settings.first_packets.push_back(std::move(*found));
    }
    settings.has_trailers = options.random_trailers;
    return {};
}

Result<> read_older_version(const AmneziaOptions& options, DisguiseSettings& settings) {
    constexpr uint32_t kLongest = 65535;
    constexpr uint32_t kLastPlainType = 4;
    if (!options.needs_version_3.empty())
        return refuse(fmt::format("{} needs version 3", options.needs_version_3));
    if (settings.junk_count && settings.least_junk == settings.most_junk &&
        settings.most_junk != UINT32_MAX)
        ++settings.most_junk;
    if (settings.most_junk >= kLongest)
        return refuse(
            fmt::format("jmax {} should be smaller than {}", settings.most_junk, kLongest));
    TRY(check_junk(settings));
    for (size_t n = 0; n < options.h.size(); ++n) {
        if (options.h[n].empty()) continue;
        const Header header = TRY(read_header(options.h[n]));
        if (header.least > kLastPlainType) settings.headers[n] = header;
    }
    if (overlap(settings.headers)) return refuse("magic headers should not overlap");
    std::array<size_t, 4> sizes;
    for (size_t n = 0; n < sizes.size(); ++n)
        sizes[n] = settings.prefix[n] + kMessageSizes[n];
    std::ranges::sort(sizes);
    if (sizes.back() >= kLongest) return refuse("a junk size is larger than a datagram");
    if (std::ranges::adjacent_find(sizes) != sizes.end())
        return refuse("the message sizes after s1 to s4 should differ from each other");
    settings.first_packets = TRY(read_templates(options.i, 'i'));
    settings.later_packets = TRY(read_templates(options.j, 'j'));
    settings.first_packets_pause =
        std::chrono::seconds(std::clamp<int64_t>(options.itime, 0, UINT32_MAX));
    return {};
}

Result<std::shared_ptr<const DisguiseSettings>> read_disguise(const AmneziaOptions& options) {
    auto settings = std::make_shared<DisguiseSettings>();
    settings->junk_count = options.jc;
    settings->least_junk = options.jmin;
    settings->most_junk = options.jmax;
    std::ranges::copy(options.s, settings->prefix.begin());
    const auto read = options.version == 3 ? read_version_3(options, *settings)
                                           : read_older_version(options, *settings);
    if (!read) return fail(read.error().while_doing("amnezia-wg-option"));
    if (settings->changes_nothing()) return nullptr;
    return settings;
}

}  // namespace

bool DisguiseSettings::changes_nothing() const {
    return junk_count == 0 && prefix == std::array<size_t, 4>{} && headers == kPlainHeaders &&
           first_packets.empty() && later_packets.empty() && !header_key && !has_trailers;
}

Result<VpnSettings> read_settings(const WireGuardOptions& options) {
    constexpr size_t kUsualMtu = 1408;
    constexpr size_t kLeastMtu = 1280;
    constexpr size_t kMostMtu = 65495;
    std::shared_ptr<const DisguiseSettings> disguise;
    if (options.amnezia) disguise = TRY(read_disguise(*options.amnezia));
    std::vector<IpAddress> addresses = TRY(read_own_addresses(options));
    std::vector<PeerSettings> peers;
    for (const WireGuardPeer& peer : options.peers)
        peers.push_back(TRY(read_peer(peer, peers.size(), addresses)));
    const auto congestion = TRY(read_stack_controller(options.stack_congestion_controller));
    if (options.dns && options.dns->empty())
        return fail(ErrorKind::Unsupported,
                    "none of the wireguard dns servers is a plain udp or tcp server");
    const X25519PrivateKey key(TRY(decode_key(options.private_key, "private key")));
    TRY(check_keys(key, peers));
    const bool has_keepalive = options.persistent_keepalive <= UINT16_MAX;
    return VpnSettings{
        .key = key,
        .addresses = std::move(addresses),
        .peers = std::move(peers),
        .dns_servers = options.dns.value_or(std::vector<PlainDnsServer>()),
        .refresh_interval = options.refresh_interval,
        .keepalive = std::chrono::seconds(has_keepalive ? options.persistent_keepalive : 0),
        .mtu = options.mtu ? std::clamp<size_t>(options.mtu, kLeastMtu, kMostMtu) : kUsualMtu,
        .congestion = congestion,
        .disguise = std::move(disguise)};
}

}  // namespace torvale::wireguard
