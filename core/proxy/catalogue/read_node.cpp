#include "proxy/catalogue/read_node.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "options/section_reader.h"
#include "proxy/catalogue/kinds.h"

namespace torvale {
namespace {

const NodeKind& find_kind(std::string_view type) {
    if (type == "tailscale")
        throw OptionRefusal(
            "proxy type 'tailscale' is not supported; use 'mesh.tailscale' instead");
    if (is_one_of(type, {"easytier", "zerotier", "sudoku", "trusttunnel"}))
        throw OptionRefusal(fmt::format("proxy type '{}' is not supported by this core", type));
    const ProxyKind* kind = find_node_kind(type);
    if (!kind) throw OptionRefusal("'type': unknown proxy type");
    return kind->node;
}

IpStrategy parse_ip_version(std::string_view text) {
    if (equal_ignoring_case(text, "ipv4")) return IpStrategy::Ipv4;
    if (equal_ignoring_case(text, "ipv6")) return IpStrategy::Ipv6;
    if (equal_ignoring_case(text, "ipv4-prefer")) return IpStrategy::PreferIpv4;
    if (equal_ignoring_case(text, "ipv6-prefer")) return IpStrategy::PreferIpv6;
    return IpStrategy::Dual;
}

MuxProtocol parse_mux_protocol(std::string_view word) {
    using enum MuxProtocol;
    if (word.empty() || word == "h2mux") return H2Mux;
    if (word == "smux") return Smux;
    if (word == "yamux") return Yamux;
    throw OptionError("'smux.protocol': unknown smux protocol");
}

std::optional<NodeMuxSettings> read_mux(SectionReader& reader) {
    if (reader.has("smux") && !reader.find("smux")->mapping()) {
        reader.not_applied("smux", "it is not a map");
        return {};
    }
    auto block = reader.section("smux");
    if (!block) return {};
    NodeMuxSettings mux;
    const bool enabled = block->flag("enabled");
    const std::string protocol = block->text("protocol");
    mux.max_connections = block->lenient_number<uint32_t>("max-connections");
    mux.min_streams = block->lenient_number<uint32_t>("min-streams");
    mux.max_streams = block->lenient_number<uint32_t>("max-streams");
    mux.padding = block->flag("padding");
    (void)block->flag("statistic");  // checked, but without effect
    mux.only_tcp = block->flag("only-tcp");
    mux.brutal = read_brutal(*block, "brutal-opts");
    if (!enabled) return {};
    mux.protocol = parse_mux_protocol(protocol);
    return mux;
}

void refuse_unsupported_blocks(SectionReader& reader) {
    for (auto key : {"restls-opts", "tlsmirror-opts"})
        if (reader.has(key))
            throw OptionRefusal(fmt::format("option '{}' is not supported by this core", key));
}

void read_shared_settings(SectionReader& reader, NodeConfig& node) {
    node.tfo = reader.flag("tfo");
    node.mptcp = reader.flag("mptcp");
    node.interface_name = reader.text("interface-name");
    node.routing_mark = static_cast<uint32_t>(reader.number<int64_t>("routing-mark"));
    node.ip_version = parse_ip_version(reader.text("ip-version"));
    node.dialer_proxy = reader.text("dialer-proxy");
    node.udp = reader.flag("udp");
    node.mux = read_mux(reader);
}

void note_unread_keys(SectionReader& reader) {
    if (!reader.was_read("shadow-tls-opts"))
        reader.not_applied("shadow-tls-opts", "this type does not use ShadowTLS");
    if (!reader.was_read("jls-opts")) reader.not_applied("jls-opts", "this type does not use JLS");
    for (std::string_view key : reader.unread_keys()) {
        std::string normal = to_lower(key);
        std::ranges::replace(normal, '_', '-');
        // Providers set some of these in every node, whether its type has them or not.
        if (!is_one_of(normal, {"type", "up", "down", "udp-over-tcp", "skip-cert-verify",
                                "name-cert-verify"}))
            reader.note(kUnknownKey, key, "unknown key");
    }
}

}  // namespace

NodeEntry read_node(const YamlMapping& entry) {
    const YamlValue* type = entry.find("type");
    if (!type || !type->text()) throw OptionError("missing type");

    std::vector<OptionNote> notes;
    SectionReader reader(entry, notes, "", KeySpelling::AnyCaseOrUnderscore);
    NodeConfig node{.name = reader.required_text("name"), .type = *type->text()};
    try {
        if (node.name.size() > kLongestNodeName)
            throw OptionRefusal(fmt::format("its name has more than {} bytes", kLongestNodeName));
        const NodeKind& kind = find_kind(node.type);
        node.kind = kind.outbound;
        refuse_unsupported_blocks(reader);
        read_shared_settings(reader, node);
        if (kind.read) node.options = kind.read(reader);
    } catch (const OptionRefusal& refusal) {
        return {RefusedNode{node.name, node.type, refusal.message}, {}};
    }
    note_unread_keys(reader);
    reader.finish();

    NodeEntry result{std::move(node), {}};
    for (bool remarks : {false, true})
        for (const OptionNote& note : notes)
            if (note.is_remark() == remarks) result.notes.push_back(note);
    return result;
}

}  // namespace torvale
