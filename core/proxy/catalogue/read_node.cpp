#include "proxy/catalogue/read_node.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "options/section_reader.h"
#include "proxy/catalogue/node_kinds.h"

namespace torvale {
namespace {

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> texts) {
    return std::ranges::find(texts, text) != texts.end();
}

const NodeKind& find_kind(std::string_view type) {
    if (type == "tailscale")
        throw OptionRefusal(
            "proxy type 'tailscale' is not supported; use 'mesh.tailscale' instead");
    if (is_one_of(type, {"easytier", "zerotier", "sudoku", "trusttunnel"}))
        throw OptionRefusal(fmt::format("proxy type '{}' is not supported by this core", type));
    auto kind = std::ranges::find(node_kinds(), type, &NodeKind::type);
    if (kind == node_kinds().end()) throw OptionRefusal("'type': unknown proxy type");
    if (!kind->read)
        throw OptionRefusal(fmt::format("proxy type '{}' is not implemented yet", type));
    return *kind;
}

IpStrategy parse_ip_version(std::string_view text) {
    if (equal_ignoring_case(text, "ipv4")) return IpStrategy::Ipv4;
    if (equal_ignoring_case(text, "ipv6")) return IpStrategy::Ipv6;
    if (equal_ignoring_case(text, "ipv4-prefer")) return IpStrategy::PreferIpv4;
    if (equal_ignoring_case(text, "ipv6-prefer")) return IpStrategy::PreferIpv6;
    return IpStrategy::Dual;
}

std::optional<SmuxConfig> read_smux(SectionReader& reader) {
    if (reader.has("smux") && !reader.find("smux")->mapping()) {
        reader.not_applied("smux", "it is not a map");
        return {};
    }
    auto block = reader.section("smux");
    if (!block) return {};
    SmuxConfig smux;
    smux.enable = block->flag("enabled");
    smux.protocol = block->text("protocol");
    smux.max_connections = block->lenient_number<uint32_t>("max-connections");
    smux.min_streams = block->lenient_number<uint32_t>("min-streams");
    smux.max_streams = block->lenient_number<uint32_t>("max-streams");
    smux.padding = block->flag("padding");
    smux.statistic = block->flag("statistic");
    smux.only_tcp = block->flag("only-tcp");
    if (auto brutal = block->section("brutal-opts")) {
        const bool enable = brutal->flag("enabled");
        std::string up = brutal->text("up");
        smux.brutal = BrutalConfig{enable, std::move(up), brutal->text("down")};
    }
    if (smux.enable && !is_one_of(smux.protocol, {"", "smux", "yamux", "h2mux"}))
        throw OptionError("'smux.protocol': unknown smux protocol");
    return smux;
}

void read_common_settings(SectionReader& reader, NodeConfig& node) {
    for (auto key : {"restls-opts", "tlsmirror-opts"})
        if (reader.has(key))
            throw OptionRefusal(fmt::format("option '{}' is not supported by this core", key));
    if (!is_one_of(node.type, {"vmess", "vless", "trojan", "anytls"})) {
        reader.not_applied("shadow-tls-opts", "this type does not use ShadowTLS");
        reader.not_applied("jls-opts", "this type does not use JLS");
    }
    node.tfo = reader.flag("tfo");
    node.mptcp = reader.flag("mptcp");
    node.interface_name = reader.text("interface-name");
    node.routing_mark = static_cast<uint32_t>(reader.number<int64_t>("routing-mark"));
    node.ip_version = parse_ip_version(reader.text("ip-version"));
    node.dialer_proxy = reader.text("dialer-proxy");
    node.udp = reader.flag("udp");
    node.smux = read_smux(reader);
}

void note_unread_keys(SectionReader& reader) {
    for (std::string_view key : reader.unread_keys()) {
        std::string normal = to_lower(key);
        std::ranges::replace(normal, '_', '-');
        // Providers set some of these in every node, whether its type has them or not.
        if (!is_one_of(normal, {"type", "up", "down", "udp-over-tcp", "skip-cert-verify",
                                "name-cert-verify"}))
            reader.note(kUnknownKey, key, "unknown key");
    }
}

void put_remarks_last(std::vector<OptionNote>& notes) {
    std::vector<OptionNote> remarks;
    std::ranges::copy_if(notes, std::back_inserter(remarks), &OptionNote::is_remark);
    std::erase_if(notes, [](const OptionNote& note) { return note.is_remark(); });
    std::ranges::move(remarks, std::back_inserter(notes));
}

}  // namespace

NodeEntry read_node(const YamlMapping& entry) {
    const YamlValue* type = entry.find("type");
    if (!type || !type->text()) throw OptionError("missing type");

    NodeEntry result;
    SectionReader reader(entry, result.notes, "", KeySpelling::AnyCaseOrUnderscore);
    NodeConfig node{.name = reader.required_text("name"), .type = *type->text()};
    try {
        const NodeKind& kind = find_kind(node.type);
        node.kind = kind.kind;
        read_common_settings(reader, node);
        node.options = kind.read(reader);
    } catch (const OptionRefusal& refusal) {
        return {RefusedNode{node.name, node.type, refusal.message}, {}};
    }
    note_unread_keys(reader);
    reader.finish();
    put_remarks_last(result.notes);
    result.node = std::move(node);
    return result;
}

}  // namespace torvale
