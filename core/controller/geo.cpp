#include <fmt/format.h>

#include <array>
#include <string>
#include <vector>

#include "controller/endpoints.h"
#include "engine/engine_error.h"
#include "geo/geo_databases.h"
#include "ipc/events.h"

namespace torvale::controller {
namespace {

std::string join(const std::vector<std::string>& names) {
    return fmt::format("{}", fmt::join(names, ", "));
}

// The outcome of one geo update, or nothing for any other event.
std::optional<ipc::ResourceUpdateEvent> geo_outcome(const std::string& json) {
    const auto event = json::read<ipc::ResourceUpdateEvent>(json);
    if (!event || event->kind != ResourceKind::Geo ||
        event->phase == ResourceUpdate::Phase::Updating)
        return {};
    return *event;
}

}  // namespace

Task<http::Reply> update_geo_databases(Call call) {
    constexpr std::array kDatabases = {GeoKind::Country, GeoKind::Asn, GeoKind::GeoSite};
    const auto events = call.api->events->watch_events(false, false);
    std::vector<std::string> pending;
    for (size_t i = 0; i < kDatabases.size(); ++i) {
        const auto started = call.api->engine->start_geo_update(kDatabases[i]);
        const auto* refusal = started ? nullptr : started.error().find<EngineRefusal>();
        const bool runs = refusal && refusal->reason == EngineRefusal::Reason::GeoUpdating;
        if (started || runs) {
            pending.emplace_back(name_of(kDatabases[i]));
            continue;
        }
        std::string message =
            std::string(name_of(kDatabases[i])) + ": " + api_error(started.error()).message;
        std::vector<std::string> others;
        for (size_t k = i + 1; k < kDatabases.size(); ++k)
            others.emplace_back(name_of(kDatabases[k]));
        if (!pending.empty()) message += "; " + join(pending) + " still updating";
        if (!others.empty()) message += "; " + join(others) + " not started";
        co_return error_reply(500, message);
    }

    std::string failure;
    while (!pending.empty()) {
        auto next = events->take();
        if (!next) {
            co_await events->wait();
            continue;
        }
        const auto* item = std::get_if<rpc::Item>(&*next);
        if (!item) co_return error_reply(500, "no outcome for " + join(pending) + ": events ended");
        const auto outcome = geo_outcome(item->json);
        if (!outcome) continue;
        std::erase(pending, outcome->name);
        if (outcome->phase == ResourceUpdate::Phase::Failed) failure = outcome->error.value_or("");
    }
    co_return failure.empty() ? empty_reply(204) : error_reply(500, failure);
}

}  // namespace torvale::controller
