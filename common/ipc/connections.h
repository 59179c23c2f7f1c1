#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "ipc/method.h"
#include "ipc/params.h"
#include "json/json.h"

// The records of connection.*, traffic.*, usage.* and network.*. Times are milliseconds since 1970.
namespace torvale::ipc {

// How the destination of a connection was learned.
enum class DnsMode : uint8_t { Normal, FakeIp, RedirHost, Hosts };
constexpr std::array<std::string_view, 4> words(DnsMode) {
    return {"normal", "fake-ip", "redir-host", "hosts"};
}

enum class FailureKind : uint8_t { Timeout, Refused, Unreachable, Dns, Handshake, Other };
constexpr std::array<std::string_view, 6> words(FailureKind) {
    return {"timeout", "refused", "unreachable", "dns", "handshake", "other"};
}

struct ConnectionFailure {
    FailureKind kind = FailureKind::Other;
    std::string message;

    void describe(json::Record& record) {
        record("kind", kind);
        record("message", message);
    }
};

// When the connection was accepted, and how many microseconds later it reached each stage.
struct ConnectionTiming {
    int64_t accepted = 0;
    std::optional<uint32_t> dns_start;
    std::optional<uint32_t> dns_end;
    std::optional<uint32_t> routed;
    std::optional<uint32_t> dial_start;
    std::optional<uint32_t> connected;
    std::optional<uint32_t> tls;
    std::optional<uint32_t> dial_end;
    std::optional<uint32_t> target_tls;
    std::optional<uint32_t> decrypted;

    void describe(json::Record& record) {
        record("accepted", accepted);
        record("dnsStart", dns_start);
        record("dnsEnd", dns_end);
        record("routed", routed);
        record("dialStart", dial_start);
        record("connected", connected);
        record("tls", tls);
        record("dialEnd", dial_end);
        record("targetTls", target_tls);
        record("decrypted", decrypted);
    }
};

struct ConnectionInfo {
    uint64_t id = 0;
    int64_t start = 0;
    Network network = Network::Tcp;
    std::string source_ip;
    uint16_t source_port = 0;
    std::optional<std::string> destination_ip;
    uint16_t destination_port = 0;
    std::optional<std::string> host;
    std::optional<std::string> sniff_host;
    std::string inbound_type;
    std::optional<std::string> inbound_ip;
    std::optional<uint16_t> inbound_port;
    std::optional<std::string> inbound_name;
    std::optional<std::string> inbound_user;
    std::optional<DnsMode> dns_mode;
    std::optional<uint32_t> uid;
    std::optional<std::string> process;
    std::optional<std::string> process_path;
    std::optional<std::string> remote_destination;
    std::optional<std::vector<std::string>> source_geo_ip;
    std::optional<std::vector<std::string>> destination_geo_ip;
    std::optional<std::string> source_asn;
    std::optional<std::string> destination_asn;
    std::optional<std::string> rematch_name;
    std::optional<std::string> special_rules;
    std::optional<std::string> special_proxy;
    bool mitm = false;
    bool mitm_refused = false;
    std::vector<std::string> chains;
    std::vector<std::string> provider_chains;
    std::string rule;
    std::string rule_payload;
    std::optional<uint32_t> rule_index;
    uint64_t upload = 0;  // bytes
    uint64_t download = 0;
    std::optional<ConnectionFailure> failure;
    std::optional<ConnectionTiming> timing;
    std::vector<uint64_t> dns_queries;

    void describe(json::Record& record) {
        record("id", id);
        record("start", start);
        record("network", network);
        record("sourceIp", source_ip);
        record("sourcePort", source_port);
        record("destinationIp", destination_ip);
        record("destinationPort", destination_port);
        record("host", host);
        record("sniffHost", sniff_host);
        record("inboundType", inbound_type);
        record("inboundIp", inbound_ip);
        record("inboundPort", inbound_port);
        record("inboundName", inbound_name);
        record("inboundUser", inbound_user);
        record("dnsMode", dns_mode);
        record("uid", uid);
        record("process", process);
        record("processPath", process_path);
        record("remoteDestination", remote_destination);
        record("sourceGeoIp", source_geo_ip);
        record("destinationGeoIp", destination_geo_ip);
        record("sourceAsn", source_asn);
        record("destinationAsn", destination_asn);
        record("rematchName", rematch_name);
        record("specialRules", special_rules);
        record("specialProxy", special_proxy);
        record("mitm", mitm);
        record("mitmRefused", mitm_refused);
        record("chains", chains);
        record.unless_empty("providerChains", provider_chains);
        record("rule", rule);
        record.unless_empty("rulePayload", rule_payload);
        record("ruleIndex", rule_index);
        record("upload", upload);
        record("download", download);
        record("failure", failure);
        record("timing", timing);
        record.unless_empty("dnsQueries", dns_queries);
    }
};

struct ConnectionWatchParams {
    std::optional<bool> counters;  // true when absent
    StreamCredit credit;

    void describe(json::Record& record) {
        record("counters", counters);
        credit.describe(record);
    }
};

struct ConnectionSnapshot {
    std::vector<ConnectionInfo> connections;

    void describe(json::Record& record) { record("connections", connections); }
};

struct ConnectionCounter {
    uint64_t id = 0;
    uint64_t upload = 0;  // since the connection opened
    uint64_t download = 0;

    void describe(json::Record& record) {
        record("id", id);
        record("upload", upload);
        record("download", download);
    }
};

enum class EndReason : uint8_t { Local, Remote, Finished, Timeout, Reset, Core, Error, Failed };
constexpr std::array<std::string_view, 8> words(EndReason) {
    return {"local", "remote", "finished", "timeout", "reset", "core", "error", "failed"};
}

struct ConnectionEnd {
    uint64_t id = 0;
    EndReason reason = EndReason::Finished;
    uint64_t ended_at = 0;
    std::string message;

    void describe(json::Record& record) {
        record("id", id);
        record("reason", reason);
        record("endedAt", ended_at);
        record.unless_empty("message", message);
    }
};

struct ConnectionDelta {
    std::vector<ConnectionInfo> opened;
    std::vector<uint64_t> closed;
    std::vector<ConnectionCounter> counters;
    std::vector<ConnectionEnd> ended;

    void describe(json::Record& record) {
        record.unless_empty("opened", opened);
        record.unless_empty("closed", closed);
        record.unless_empty("counters", counters);
        record.unless_empty("ended", ended);
    }
};

struct ConnectionCloseParams {
    std::optional<std::vector<uint64_t>> ids;
    std::optional<bool> all;

    void describe(json::Record& record) {
        record("ids", ids);
        record("all", all);
    }
};

struct NetworkUpdateParams {
    std::optional<std::vector<std::string>> dns_servers;  // "1.2.3.4:53", "[::1]:53"
    std::optional<bool> interface_changed;

    void describe(json::Record& record) {
        record("dnsServers", dns_servers);
        record("interfaceChanged", interface_changed);
    }
};

struct TrafficWatchParams {
    std::optional<uint32_t> interval_ms;
    bool only_proxy = false;
    bool changes_only = false;
    StreamCredit credit;

    void describe(json::Record& record) {
        record("intervalMs", interval_ms);
        record.unless_empty("onlyProxy", only_proxy);
        record.unless_empty("changesOnly", changes_only);
        credit.describe(record);
    }
};

struct Traffic {
    int64_t up = 0;  // bytes per second
    int64_t down = 0;
    int64_t total_up = 0;
    int64_t total_down = 0;

    void describe(json::Record& record) {
        record("up", up);
        record("down", down);
        record("totalUp", total_up);
        record("totalDown", total_down);
    }
};

struct UsageEntry {
    uint64_t slot = 0;  // the start of a quarter of an hour
    std::string app;
    std::string domain;
    std::string host;
    std::string node;
    bool direct = false;
    uint64_t up = 0;
    uint64_t down = 0;

    void describe(json::Record& record) {
        record("slot", slot);
        record("app", app);
        record("domain", domain);
        record("host", host);
        record("node", node);
        record("direct", direct);
        record("up", up);
        record("down", down);
    }
};

struct UsageBatch {
    uint64_t id = 0;
    std::vector<UsageEntry> entries;

    void describe(json::Record& record) {
        record("id", id);
        record("entries", entries);
    }
};

struct UsageAckParams {
    uint64_t id = 0;

    void describe(json::Record& record) { record("id", id); }
};

struct TrafficWatch
    : StreamMethod<"traffic.watch", StreamClass::Latest, TrafficWatchParams, Traffic, Traffic> {};
struct TrafficReset : RequestMethod<"traffic.reset"> {};
struct UsageTake : RequestMethod<"usage.take", Nothing, UsageBatch> {};
struct UsageAck : RequestMethod<"usage.ack", UsageAckParams> {};
struct UsageStop : RequestMethod<"usage.stop"> {};
struct ConnectionWatch : StreamMethod<"connection.watch", StreamClass::Resync,
                                      ConnectionWatchParams, ConnectionDelta, ConnectionSnapshot> {
};
struct ConnectionClose : RequestMethod<"connection.close", ConnectionCloseParams> {};
struct NetworkReset : RequestMethod<"network.reset"> {};
struct NetworkUpdate : SerializedMethod<"network.update", NetworkUpdateParams> {};

}  // namespace torvale::ipc
