#include "api/stats.h"

#include <algorithm>

#include "async/runtime.h"
#include "dns/engine.h"
#include "mesh/node_library.h"
#include "mitm/ca/slot.h"
#include "mitm/capture/store.h"
#include "mitm/control.h"
#include "mitm/scripts/runner.h"
#include "net/buffer.h"
#include "platform/machine.h"
#include "rules/matching.h"
#include "tunnel/tunnel.h"

namespace torvale {
namespace {

ipc::ProcessStats view_of(const ProcessMemory& memory) {
    return {.rss_anon_bytes = memory.anonymous,
            .rss_file_bytes = memory.files,
            .rss_shmem_bytes = memory.shared,
            .private_commit_bytes = memory.reserved};
}

ipc::GeoStats view_of(const GeoUsage& usage) {
    return {.ip_source_bytes = usage.country,
            .asn_source_bytes = usage.asn,
            .site_estimated_bytes = usage.sites,
            .site_count = usage.site_count};
}

ipc::ConnectionStats view_connections(Tunnel& tunnel) {
    const auto entries = tunnel.connections().list();
    const auto is_udp = [](const auto& e) { return e->metadata.request.network == Network::Udp; };
    return {.open = entries.size(),
            .udp_flows = uint64_t(std::ranges::count_if(entries, is_udp)),
            .nat_slots = tunnel.udp_sessions()};
}

ipc::DnsStats view_of(const DnsUsage& usage) {
    const auto budget = [](const DnsUsage::Fill& fill) {
        return ipc::StatsBudget{fill.used, fill.limit};
    };
    return {.main_cache = budget(usage.main_cache),
            .cache_entries = usage.cached_answers,
            .cache_storage_estimated_bytes = usage.cached_bytes,
            .fake_ip_v4 = usage.fake_v4.transform(budget),
            .fake_ip_v6 = usage.fake_v6.transform(budget),
            .fake_ip_storage_estimated_bytes = usage.fake_bytes};
}

ipc::MitmStats view_of(const InterceptionService& interception, bool is_whole) {
    const mitm::CaptureStore& captures = interception.captures();
    const mitm::BodyPool& bodies = interception.control()->bodies();
    ipc::MitmStats stats{.capture_bytes = {{captures.bytes(), captures.limits().bytes}},
                         .body_bytes = {{bodies.used(), bodies.capacity()}}};
    if (!is_whole) return stats;
    const mitm::LeafCertificates* leaves = interception.authority()->installed();
    stats.cached_leaf_count = leaves ? leaves->count() : 0;
    stats.cached_leaf_der_bytes = leaves ? leaves->bytes() : 0;
    return stats;
}

ipc::RuntimeStats view_of(Runtime& runtime, const TaskScope& scope) {
    return {
        .workers = runtime.workers(),
        .alive_tasks = scope.all_tasks(),
        .global_queue_depth = runtime.blocking_pool().waiting() + runtime.heavy_pool().waiting()};
}

}  // namespace

ipc::CoreStatsResult view_stats(const ApiContext& api, std::optional<ipc::StatsView> view) {
    ipc::CoreStatsResult stats;
    const auto memory = process_memory();
    if (memory) stats.rss = memory->total();
    if (!view || !api.engine->ready()) return stats;

    stats.shared_idle_bytes = BufferPool::idle_bytes();
    const auto snapshot = api.engine->snapshot();
    const RuleUsage rules = snapshot ? snapshot->rules->usage() : RuleUsage();
    if (snapshot)
        stats.rules = {.main_table_bytes = rules.listed_memory, .main_count = rules.count};
    const InterceptionService& interception = api.engine->interception();
    stats.mitm = view_of(interception, view == ipc::StatsView::Detail);
    if (const auto* library = mesh::loaded_node_library(); library && library->runtime_bytes)
        if (const int64_t bytes = library->runtime_bytes(); bytes >= 0)
            stats.tailscale = ipc::TailscaleStats{uint64_t(bytes)};
    if (view == ipc::StatsView::Summary) return stats;

    if (memory) stats.process = view_of(*memory);
    stats.connections = view_connections(api.engine->tunnel());
    stats.runtime = view_of(Loop::here().runtime(), api.scope);
    stats.scripts = interception.control()->scripts().usage();
    stats.tun = api.engine->tun_stats();
    if (!snapshot) return stats;
    const ResourceUsage resources = api.engine->resource_usage();
    stats.geo = view_of(resources.geo);
    stats.dns = view_of(snapshot->dns->usage());
    stats.rules->program_estimated_bytes = rules.memory;
    stats.rules->provider_estimated_bytes = resources.rule_set_memory;
    stats.rules->provider_count = resources.rule_sets;
    return stats;
}

}  // namespace torvale
