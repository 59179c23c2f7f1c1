#include "controller/shapes.h"

#include <algorithm>
#include <utility>

#include "api/connection_view.h"
#include "api/values.h"
#include "controller/replies.h"
#include "platform/machine.h"

namespace torvale::controller {
namespace {

void write_history(json::Writer& out, const std::vector<DelayRecord>& history) {
    out.begin_array();
    for (const DelayRecord& record : history) {
        out.begin_object();
        put(out, "time", time_text(int64_t(epoch_millis(record.time))));
        put(out, "delay", record.delay.count());
        out.end_object();
    }
    out.end_array();
}

void write_common(json::Writer& out, std::string_view name, std::string_view type,
                  std::string_view provider, const ProxyState* state) {
    put(out, "name", name);
    put(out, "type", type);
    put(out, "udp", state && state->udp);
    for (const std::string_view key : {"uot", "xudp", "tfo", "mptcp", "smux"})
        put(out, key, false);
    put(out, "interface", std::string_view());
    put(out, "routing-mark", 0);
    put(out, "provider-name", provider);
    put(out, "dialer-proxy", std::string_view());
    put(out, "alive", !state || state->alive);
    out.key("history");
    write_history(out, state ? state->history : std::vector<DelayRecord>());
    out.key("extra");
    out.begin_object();
    if (state)
        for (const UrlHealth& health : state->extra) {
            out.key(health.url);
            out.begin_object();
            put(out, "alive", health.alive);
            out.key("history");
            write_history(out, health.history);
            out.end_object();
        }
    out.end_object();
}

std::string update_text(const ProviderView& provider) {
    if (!provider.updated_at) return std::string(kNoTime);
    return time_text(int64_t(epoch_millis(*provider.updated_at)));
}

// A connection's JSON less its two counters: what stands before them and what stands behind.
std::pair<std::string, std::string> write_around_counters(const ipc::ConnectionInfo& info) {
    const auto text = [](const std::optional<std::string>& value) { return value.value_or(""); };
    std::pair<std::string, std::string> around;
    json::Writer before(around.first), behind(around.second);
    before.begin_object();
    put(before, "id", std::to_string(info.id));
    before.key("metadata");
    before.begin_object();
    put(before, "network", info.network);
    put(before, "type", info.inbound_type);
    put(before, "sourceIP", info.source_ip);
    put(before, "destinationIP", text(info.destination_ip));
    put(before, "sourceGeoIP", info.source_geo_ip);
    put(before, "destinationGeoIP", info.destination_geo_ip);
    put(before, "sourceIPASN", text(info.source_asn));
    put(before, "destinationIPASN", text(info.destination_asn));
    put(before, "sourcePort", std::to_string(info.source_port));
    put(before, "destinationPort", std::to_string(info.destination_port));
    put(before, "inboundIP", text(info.inbound_ip));
    put(before, "inboundPort", std::to_string(info.inbound_port.value_or(0)));
    put(before, "inboundName", text(info.inbound_name));
    put(before, "inboundUser", text(info.inbound_user));
    put(before, "rematchName", text(info.rematch_name));
    put(before, "host", text(info.host));
    put(before, "dnsMode", info.dns_mode.value_or(ipc::DnsMode::Normal));
    put(before, "uid", info.uid.value_or(0));
    put(before, "process", text(info.process));
    put(before, "processPath", text(info.process_path));
    put(before, "specialProxy", text(info.special_proxy));
    put(before, "specialRules", text(info.special_rules));
    put(before, "remoteDestination", text(info.remote_destination));
    put(before, "dscp", 0);
    put(before, "sniffHost", text(info.sniff_host));
    before.end_object();
    before.key("upload");
    put(behind, "start", time_text(info.start));
    put(behind, "chains", info.chains);
    put(behind, "providerChains", info.provider_chains);
    put(behind, "rule", info.rule);
    put(behind, "rulePayload", info.rule_payload);
    behind.end_object();
    return around;
}

}  // namespace

ProxySnapshot::ProxySnapshot(const ProxyControl& proxies, ProxyControl::Names names)
    : listing(proxies.listing(names)) {
    for (ProxyState& state : proxies.states(names))
        states.emplace(state.name, std::move(state));
}

const GroupView* ProxySnapshot::group(std::string_view name) const {
    const auto found = std::ranges::find(listing.groups, name, &GroupView::name);
    return found == listing.groups.end() ? nullptr : &*found;
}

const ListedNode* ProxySnapshot::node(std::string_view name) const {
    const auto found = std::ranges::find(listing.nodes, name, &ListedNode::name);
    return found == listing.nodes.end() ? nullptr : &*found;
}

const ProxyState* ProxySnapshot::state(std::string_view name) const {
    const auto found = states.find(name);
    return found == states.end() ? nullptr : &found->second;
}

void write_node(json::Writer& out, const ListedNode& node, const ProxyState* state) {
    out.begin_object();
    write_common(out, node.name, node.type, node.provider, state);
    put(out, "id", std::string_view());
    out.end_object();
}

void write_group(json::Writer& out, const GroupView& group, const ProxyState* state) {
    out.begin_object();
    write_common(out, group.name, group.type, "", state);
    put(out, "now", group.now.value_or(""));
    put(out, "all", group.all);
    put(out, "testUrl", group.test_url);
    put(out, "hidden", group.hidden);
    put(out, "icon", group.icon);
    put(out, "emptyFallback", group.empty_fallback);
    if (!group.expected_status.empty()) put(out, "expectedStatus", group.expected_status);
    if (group.fixed) put(out, "fixed", *group.fixed);
    out.end_object();
}

void write_default_provider(json::Writer& out, const ProxySnapshot& snapshot) {
    out.begin_object();
    put(out, "name", std::string_view("default"));
    put(out, "type", std::string_view("Proxy"));
    put(out, "vehicleType", std::string_view("Compatible"));
    out.key("proxies");
    out.begin_array();
    for (const ListedNode& node : snapshot.listing.nodes)
        if (node.provider.empty()) write_node(out, node, snapshot.state(node.name));
    for (const GroupView& group : snapshot.listing.groups)
        if (group.name != "GLOBAL") write_group(out, group, snapshot.state(group.name));
    out.end_array();
    put(out, "testUrl", std::string_view());
    put(out, "expectedStatus", std::string_view("*"));
    put(out, "updatedAt", kNoTime);
    out.end_object();
}

void write_proxy_provider(json::Writer& out, const ProviderView& provider,
                          const std::vector<ProxyControl::ProviderNode>& nodes) {
    out.begin_object();
    put(out, "name", provider.name);
    put(out, "type", std::string_view("Proxy"));
    put(out, "vehicleType", word_of(provider.vehicle));
    out.key("proxies");
    out.begin_array();
    for (const auto& [node, state] : nodes)
        write_node(out, node, &state);
    out.end_array();
    put(out, "testUrl", provider.test_url);
    put(out, "expectedStatus", provider.expected_status);
    put(out, "updatedAt", update_text(provider));
    if (const auto& info = provider.subscription) {
        out.key("subscriptionInfo");
        out.begin_object();
        put(out, "Upload", info->upload);
        put(out, "Download", info->download);
        put(out, "Total", info->total);
        put(out, "Expire", info->expire);
        out.end_object();
    }
    out.end_object();
}

void write_rule_provider(json::Writer& out, const ProviderView& provider) {
    const auto name_of =
        [](std::string_view word,
           std::initializer_list<std::pair<std::string_view, std::string_view>> names)
        -> std::string_view {
        for (const auto& [known, name] : names)
            if (word == known) return name;
        return "Unknown";
    };
    out.begin_object();
    put(out, "behavior",
        name_of(provider.behavior,
                {{"domain", "Domain"}, {"ipcidr", "IPCIDR"}, {"classical", "Classical"}}));
    put(out, "format",
        name_of(provider.format, {{"yaml", "YamlRule"},
                                  {"text", "TextRule"},
                                  {"domain-set", "TextRule"},
                                  {"ors", "OrsRule"}}));
    put(out, "name", provider.name);
    put(out, "ruleCount", provider.count);
    put(out, "type", std::string_view("Rule"));
    put(out, "vehicleType", word_of(provider.vehicle));
    put(out, "updatedAt", update_text(provider));
    out.end_object();
}

std::string ConnectionListing::write() {
    const TrafficTotals totals = table_.totals(TrafficScope::All);
    const auto memory = process_memory();
    std::string text;
    constexpr size_t kUsualRow = 800;
    text.reserve((table_.size() + 1) * kUsualRow);
    json::Writer out(text);
    out.begin_object();
    put(out, "downloadTotal", bounded(totals.download));
    put(out, "uploadTotal", bounded(totals.upload));
    out.key("connections");
    out.begin_array();
    std::vector<Row> rows;
    auto known = rows_.begin();
    for (const auto& entry : table_.list()) {
        while (known != rows_.end() && known->number < entry->number)
            ++known;
        if (known != rows_.end() && known->number == entry->number) {
            rows.push_back(std::move(*known));
        } else {
            auto [before, behind] = write_around_counters(view_connection(*entry));
            rows.push_back({entry->number, std::move(before), std::move(behind)});
        }
        const TrafficTotals traffic = entry->traffic();
        if (rows.size() > 1) text += ',';
        text += rows.back().before;
        text += std::to_string(traffic.upload);
        text += R"(,"download":)";
        text += std::to_string(traffic.download);
        text += ',';
        text += rows.back().behind;
    }
    rows_ = std::move(rows);
    out.end_array();
    put(out, "memory", memory ? memory->total() : 0);
    out.end_object();
    return text;
}

void write_settings(json::Writer& out, const ipc::GeneralState& state) {
    const auto url = [&](const char* kind) {
        const auto found = state.geox_url.find(kind);
        return found == state.geox_url.end() ? std::string() : found->second;
    };
    out.begin_object();
    put(out, "port", state.port);
    put(out, "socks-port", state.socks_port);
    put(out, "redir-port", state.redir_port);
    put(out, "tproxy-port", state.tproxy_port);
    put(out, "mixed-port", state.mixed_port);
    out.key("tun");
    out.begin_object();
    put(out, "enable", state.tun.enable);
    put(out, "device", state.tun.device);
    put(out, "dns-hijack", state.tun.dns_hijack);
    put(out, "auto-route", state.tun.auto_route);
    put(out, "auto-detect-interface", state.tun.auto_detect_interface);
    put(out, "dns-mode", std::string_view());
    put(out, "file-descriptor", 0);
    if (state.tun.mtu) put(out, "mtu", state.tun.mtu);
    out.end_object();
    out.key("tuic-server");
    out.raw(R"({"enable":false,"listen":"","certificate":"","private-key":"","ech-key":"",)"
            R"("mux-option":{"brutal":{"enabled":false}}})");
    put(out, "ss-config", std::string_view());
    put(out, "vmess-config", std::string_view());
    put(out, "authentication", state.authentication);
    put(out, "skip-auth-prefixes", state.skip_auth_prefixes);
    put(out, "lan-allowed-ips", state.lan_allowed_ips);
    put(out, "lan-disallowed-ips", state.lan_disallowed_ips);
    put(out, "allow-lan", state.allow_lan);
    put(out, "bind-address", state.bind_address);
    put(out, "inbound-tfo", false);
    put(out, "inbound-mptcp", false);
    put(out, "mode", state.mode);
    put(out, "unified-delay", state.unified_delay);
    put(out, "log-level", state.log_level);
    put(out, "ipv6", state.ipv6);
    put(out, "interface-name", state.interface_name);
    put(out, "routing-mark", state.routing_mark);
    out.key("geox-url");
    out.begin_object();
    put(out, "mmdb", url("mmdb"));
    put(out, "asn", url("asn"));
    put(out, "geo-site", url("geosite"));
    out.end_object();
    put(out, "geo-auto-update", state.geo_auto_update);
    put(out, "geo-update-interval", state.geo_update_interval);
    put(out, "tcp-concurrent", state.tcp_concurrent);
    put(out, "find-process-mode", state.find_process_mode);
    put(out, "sniffing", state.sniffing);
    put(out, "global-ua", state.global_ua);
    put(out, "keep-alive-idle", state.keep_alive_idle);
    put(out, "keep-alive-interval", state.keep_alive_interval);
    put(out, "disable-keep-alive", state.disable_keep_alive);
    out.end_object();
}

}  // namespace torvale::controller
