#include "proxy/wireguard/node.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/base64.h"

namespace torvale {
namespace {

// What comes before each handshake. Servers drop it: nobody misses what a profile overdoes.
constexpr Limit kJunkPackets{.most = 128};
constexpr Limit kJunkSize{.most = 1280};  // of version 3, which has no bounds of its own

std::vector<uint8_t> read_reserved(SectionReader& reader) {
    const YamlValue* value = reader.has("reserved") ? reader.find("reserved") : nullptr;
    if (!value) return {};
    if (auto* text = value->text()) {
        auto bytes = from_base64(*text);
        if (!bytes)
            throw OptionError(fmt::format("'{}': invalid base64", reader.path_of("reserved")));
        return *bytes;
    }
    std::vector<uint8_t> bytes;
    auto* items = value->sequence();
    for (const YamlValue& item : items ? *items : YamlSequence{*value}) {
        auto number = to_integer(item);
        if (!number || *number < 0 || *number > 255) reader.refuse_type("reserved", "uint8", item);
        bytes.push_back(static_cast<uint8_t>(*number));
    }
    return bytes;
}

void read_endpoint_and_keys(SectionReader& reader, WireGuardPeer& peer) {
    peer.server.server = reader.text("server");
    peer.server.port = reader.number<uint16_t>("port");
    peer.public_key = reader.text("public-key");
    peer.pre_shared_key = reader.text("pre-shared-key");
}

WireGuardPeer read_peer(SectionReader& node, const YamlValue& entry, size_t index,
                        const std::vector<uint8_t>& reserved) {
    std::string path = fmt::format("peers[{}]", index);
    if (!entry.mapping()) throw OptionError(fmt::format("'{}' expected a map", path));
    SectionReader reader = node.inside(*entry.mapping(), std::move(path));
    WireGuardPeer peer;
    peer.allowed_ips = reader.texts("allowed-ips");
    if (peer.allowed_ips.empty())
        throw OptionError(fmt::format("missing allowed_ips for peer {}", index));
    peer.reserved = read_reserved(reader);
    if (peer.reserved.empty()) peer.reserved = reserved;
    read_endpoint_and_keys(reader, peer);
    return peer;
}

std::vector<WireGuardPeer> read_peers(SectionReader& reader) {
    const std::vector<uint8_t> reserved = read_reserved(reader);
    constexpr size_t kLongestReserved = 64;  // each peer may get a copy, and needs three bytes
    if (reserved.size() > kLongestReserved)
        throw OptionRefusal("wireguard: 'reserved' has far more than 3 bytes");
    const YamlValue* list = reader.find("peers");
    std::vector<WireGuardPeer> peers;
    if (list && list->sequence())
        for (const YamlValue& entry : *list->sequence())
            peers.push_back(read_peer(reader, entry, peers.size(), reserved));
    if (!peers.empty()) {
        for (auto unused : {"server", "port", "public-key", "pre-shared-key"})
            (void)reader.find(unused);
        return peers;
    }
    if (reader.text("server").empty())
        throw OptionRefusal("wireguard: server or peers must be set");
    read_endpoint_and_keys(reader, peers.emplace_back());
    peers.front().reserved = reserved;
    return peers;
}

template <size_t N>
void read_numbered_texts(SectionReader& reader, char letter, std::array<std::string, N>& texts) {
    for (size_t n = 0; n < N; ++n)
        texts[n] = reader.text(fmt::format("{}{}", letter, n + 1));
}

std::optional<AmneziaOptions> read_amnezia(SectionReader& node) {
    auto reader = node.section("amnezia-wg-option");
    if (!reader) return {};
    AmneziaOptions options;
    options.version = reader->number<uint32_t>("version");
    options.jc = reader->lenient_number<uint32_t>("jc", kJunkPackets);
    const Limit junk_size = options.version == 3 ? kJunkSize : Limit();
    options.jmin = reader->lenient_number<uint32_t>("jmin", junk_size);
    options.jmax = reader->lenient_number<uint32_t>("jmax", junk_size);
    for (size_t n = 0; n < options.s.size(); ++n)
        options.s[n] = reader->lenient_number<uint32_t>(fmt::format("s{}", n + 1));
    read_numbered_texts(*reader, 'h', options.h);
    read_numbered_texts(*reader, 'i', options.i);
    read_numbered_texts(*reader, 'j', options.j);
    options.itime = reader->number<int64_t>("itime");

    std::vector<std::string_view> without_effect;
    auto note_set = [&](std::string_view key, bool is_set, bool has_effect) {
        if (!is_set) return;
        if (options.needs_version_3.empty()) options.needs_version_3 = key;
        if (!has_effect) without_effect.push_back(key);
    };
    options.header_protection_key = reader->text("header-protection-key");
    note_set("header-protection-key", !options.header_protection_key.empty(), true);
    for (auto key : {"content-padding-addition", "rekey-after-time", "rekey-timeout",
                     "reject-after-time", "keepalive-timeout", "max-handshake-attempts"})
        note_set(key, !reader->text(key).empty(), false);
    options.random_trailers = reader->flag("random-trailers");
    note_set("random-trailers", options.random_trailers, true);
    note_set("disable-cookies", reader->flag("disable-cookies"), false);

    if (options.version != 3) return options;
    if (!without_effect.empty())
        node.remark(
            fmt::format("amnezia-wg-option {} are not applied", fmt::join(without_effect, ", ")));
    if (options.random_trailers)
        node.remark(
            "amnezia-wg-option random-trailers is applied to handshake messages only, not to "
            "transport messages");
    return options;
}

}  // namespace

std::shared_ptr<const NodeOptions> read_wireguard_options(SectionReader& reader) {
    for (auto unused : {"workers", "allowed-ips"})
        (void)reader.find(unused);
    WireGuardOptions options;
    options.private_key = reader.required_text("private-key");
    options.ip = reader.text("ip");
    options.ipv6 = reader.text("ipv6");
    options.mtu = reader.lenient_number<uint32_t>("mtu");
    options.persistent_keepalive = reader.lenient_number<uint32_t>("persistent-keepalive");
    const bool remote_dns = reader.flag("remote-dns-resolve");
    const auto dns = reader.limited_texts("dns", kServersAsked);
    options.refresh_interval =
        std::chrono::seconds(reader.lenient_number<uint32_t>("refresh-server-ip-interval"));
    options.stack_congestion_controller = read_stack_congestion(reader);
    options.amnezia = read_amnezia(reader);
    options.peers = read_peers(reader);
    if (remote_dns && !dns.empty()) options.dns = choose_dns_servers(reader, dns);
    return std::make_shared<WireGuardOptions>(std::move(options));
}

}  // namespace torvale
