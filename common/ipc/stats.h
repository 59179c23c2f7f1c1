#pragma once

#include <cstdint>
#include <optional>

#include "ipc/method.h"
#include "json/json.h"

// The records of core.stats. What was not measured is absent; all sizes are bytes.
namespace torvale::ipc {

enum class StatsView : uint8_t { Summary, Detail };
constexpr std::array<std::string_view, 2> words(StatsView) {
    return {"summary", "detail"};
}

struct StatsParams {
    std::optional<StatsView> view;

    void describe(json::Record& record) { record("view", view); }
};

struct StatsBudget {
    uint64_t used = 0;
    uint64_t limit = 0;

    void describe(json::Record& record) {
        record("used", used);
        record("limit", limit);
    }
};

struct ProcessStats {
    std::optional<uint64_t> rss_anon_bytes;
    std::optional<uint64_t> rss_file_bytes;
    std::optional<uint64_t> rss_shmem_bytes;
    std::optional<uint64_t> physical_footprint_bytes;
    std::optional<uint64_t> private_commit_bytes;
    std::optional<uint64_t> native_heap_in_use_bytes;
    std::optional<uint64_t> native_heap_reserved_bytes;

    void describe(json::Record& record) {
        record("rssAnonBytes", rss_anon_bytes);
        record("rssFileBytes", rss_file_bytes);
        record("rssShmemBytes", rss_shmem_bytes);
        record("physicalFootprintBytes", physical_footprint_bytes);
        record("privateCommitBytes", private_commit_bytes);
        record("nativeHeapInUseBytes", native_heap_in_use_bytes);
        record("nativeHeapReservedBytes", native_heap_reserved_bytes);
    }
};

struct GeoStats {
    std::optional<uint64_t> ip_source_bytes;
    std::optional<uint64_t> asn_source_bytes;
    std::optional<uint64_t> site_estimated_bytes;
    std::optional<uint64_t> site_count;

    void describe(json::Record& record) {
        record("ipSourceBytes", ip_source_bytes);
        record("asnSourceBytes", asn_source_bytes);
        record("siteEstimatedBytes", site_estimated_bytes);
        record("siteCount", site_count);
    }
};

struct MitmStats {
    std::optional<StatsBudget> capture_bytes;
    std::optional<StatsBudget> body_bytes;
    std::optional<uint64_t> cached_leaf_count;
    std::optional<uint64_t> cached_leaf_der_bytes;

    void describe(json::Record& record) {
        record("captureBytes", capture_bytes);
        record("bodyBytes", body_bytes);
        record("cachedLeafCount", cached_leaf_count);
        record("cachedLeafDerBytes", cached_leaf_der_bytes);
    }
};

struct ScriptStats {
    StatsBudget quick_js_slots;
    StatsBudget quick_js_bytes;
    StatsBudget jq_slots;
    StatsBudget jq_tree_bytes;

    void describe(json::Record& record) {
        record("quickJsSlots", quick_js_slots);
        record("quickJsBytes", quick_js_bytes);
        record("jqSlots", jq_slots);
        record("jqTreeBytes", jq_tree_bytes);
    }
};

struct ConnectionStats {
    uint64_t open = 0;
    uint64_t udp_flows = 0;
    uint64_t nat_slots = 0;
    std::optional<uint64_t> record_estimated_bytes;
    std::optional<uint64_t> udp_state_estimated_bytes;

    void describe(json::Record& record) {
        record("open", open);
        record("udpFlows", udp_flows);
        record("natSlots", nat_slots);
        record("recordEstimatedBytes", record_estimated_bytes);
        record("udpStateEstimatedBytes", udp_state_estimated_bytes);
    }
};

struct DnsStats {
    StatsBudget main_cache;
    std::optional<uint64_t> cache_entries;
    std::optional<uint64_t> cache_storage_estimated_bytes;
    std::optional<StatsBudget> fake_ip_v4;
    std::optional<StatsBudget> fake_ip_v6;
    std::optional<uint64_t> fake_ip_storage_estimated_bytes;

    void describe(json::Record& record) {
        record("mainCache", main_cache);
        record("cacheEntries", cache_entries);
        record("cacheStorageEstimatedBytes", cache_storage_estimated_bytes);
        record("fakeIpV4", fake_ip_v4);
        record("fakeIpV6", fake_ip_v6);
        record("fakeIpStorageEstimatedBytes", fake_ip_storage_estimated_bytes);
    }
};

struct RuleStats {
    uint64_t main_table_bytes = 0;
    std::optional<uint64_t> main_count;
    std::optional<uint64_t> program_estimated_bytes;
    std::optional<uint64_t> provider_estimated_bytes;
    std::optional<uint64_t> provider_count;

    void describe(json::Record& record) {
        record("mainTableBytes", main_table_bytes);
        record("mainCount", main_count);
        record("programEstimatedBytes", program_estimated_bytes);
        record("providerEstimatedBytes", provider_estimated_bytes);
        record("providerCount", provider_count);
    }
};

struct TailscaleStats {
    uint64_t go_bytes = 0;

    void describe(json::Record& record) { record("goBytes", go_bytes); }
};

struct TunStats {
    uint64_t rx_packets = 0;
    uint64_t rx_dropped = 0;
    uint64_t tx_errors = 0;
    uint64_t tcp_accepted = 0;
    uint64_t tcp_refused = 0;
    uint64_t tcp_active = 0;
    uint64_t udp_packets = 0;
    uint64_t udp_replies = 0;
    uint64_t udp_oversize = 0;
    uint64_t udp_sessions = 0;
    uint64_t dns_hijacked = 0;
    uint64_t icmp_echo = 0;

    void describe(json::Record& record) {
        record("rxPackets", rx_packets);
        record("rxDropped", rx_dropped);
        record("txErrors", tx_errors);
        record("tcpAccepted", tcp_accepted);
        record("tcpRefused", tcp_refused);
        record("tcpActive", tcp_active);
        record("udpPackets", udp_packets);
        record("udpReplies", udp_replies);
        record("udpOversize", udp_oversize);
        record("udpSessions", udp_sessions);
        record("dnsHijacked", dns_hijacked);
        record("icmpEcho", icmp_echo);
    }
};

struct RuntimeStats {
    uint64_t workers = 0;
    uint64_t alive_tasks = 0;
    uint64_t global_queue_depth = 0;

    void describe(json::Record& record) {
        record("workers", workers);
        record("aliveTasks", alive_tasks);
        record("globalQueueDepth", global_queue_depth);
    }
};

struct CoreStatsResult {
    uint64_t rss = 0;
    std::optional<ProcessStats> process;
    std::optional<GeoStats> geo;
    std::optional<MitmStats> mitm;
    std::optional<ScriptStats> scripts;
    std::optional<ConnectionStats> connections;
    std::optional<DnsStats> dns;
    std::optional<RuleStats> rules;
    std::optional<uint64_t> shared_idle_bytes;
    std::optional<TailscaleStats> tailscale;
    std::optional<TunStats> tun;
    std::optional<RuntimeStats> runtime;

    void describe(json::Record& record) {
        record("rss", rss);
        record("process", process);
        record("geo", geo);
        record("mitm", mitm);
        record("scripts", scripts);
        record("connections", connections);
        record("dns", dns);
        record("rules", rules);
        record("sharedIdleBytes", shared_idle_bytes);
        record("tailscale", tailscale);
        record("tun", tun);
        record("runtime", runtime);
    }
};

struct CoreStats : RequestMethod<"core.stats", StatsParams, CoreStatsResult> {};

}  // namespace torvale::ipc
