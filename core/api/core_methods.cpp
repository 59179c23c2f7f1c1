#include <string>
#include <utility>

#include "api/core_api.h"
#include "api/method.h"
#include "api/stats.h"
#include "api/values.h"
#include "log/log_watch.h"
#include "profile/capabilities.h"

namespace torvale {
namespace {

using ipc::ApiResult;

std::vector<std::string> owned(const std::vector<std::string_view>& names) {
    return {names.begin(), names.end()};
}

Task<ApiResult<>> init(ApiContext* api, ipc::CoreInitParams params) {
    if (params.home.empty())
        co_return fail(ipc::ApiError(ipc::InvalidParams{"home"}, "home must not be empty"));
    co_return api_result(co_await api->engine->init(std::move(params.home)));
}

Task<ApiResult<>> release_memory(ApiContext* api, ipc::Nothing) {
    api->engine->release_memory();
    co_return ApiResult<>{};
}

Task<ApiResult<ipc::Capabilities>> capabilities(ApiContext*, ipc::Nothing) {
    const Capabilities known = core_capabilities();
    co_return ipc::Capabilities{.implementation = std::string(kImplementation),
                                .version = std::string(kVersion),
                                .proxy_types = owned(known.proxy_types),
                                .transports = owned(known.transports),
                                .rule_types = owned(known.rule_types),
                                .ss_plugins = owned(known.shadowsocks_plugins),
                                .congestion_controllers = {"cubic", "reno", "bbr"},
                                .features = core_features()};
}

Task<ApiResult<>> set_pressure(ApiContext* api, ipc::SetPressureParams params) {
    api->engine->set_pressure(params.level);
    co_return ApiResult<>{};
}

Task<ApiResult<ipc::WarningList>> last_warnings(ApiContext* api, ipc::Nothing) {
    const SettingsPtr settings = api->engine->settings();
    if (!settings) co_return ipc::WarningList{};
    co_return ipc::WarningList{view_warnings(*settings->warnings)};
}

Task<ApiResult<ipc::CoreStatsResult>> stats(ApiContext* api, ipc::StatsParams params) {
    co_return view_stats(*api, params.view);
}

Task<ApiResult<>> start(ApiContext* api, ipc::Nothing) {
    CO_TRY(require_init(*api->engine));
    co_return api_result(co_await api->engine->start());
}

Task<ApiResult<>> stop(ApiContext* api, ipc::Nothing) {
    CO_TRY(require_init(*api->engine));
    co_return api_result(co_await api->engine->stop());
}

// The newest status, whenever it has changed.
class StatusStream final : public rpc::ItemStream {
  public:
    explicit StatusStream(ApiContext& api) : api_(api), last_(view_status(api.engine->status())) {}

    const ipc::EngineStatus& last() const { return last_; }

    std::optional<Next> take() override {
        ipc::EngineStatus now = view_status(api_.engine->status());
        if (now == last_) return {};
        last_ = std::move(now);
        return rpc::Item{ipc::write_item<ipc::EngineState>(last_)};
    }
    Task<> wait() override { co_await api_.status_changed.wait(); }

  private:
    ApiContext& api_;
    ipc::EngineStatus last_;
};

Task<ApiResult<rpc::Subscription>> watch_state(ApiContext* api, ipc::StreamCredit) {
    auto stream = std::make_unique<StatusStream>(*api);
    std::string first = ipc::write_snapshot<ipc::EngineState>(stream->last());
    co_return rpc::Subscription{std::move(stream), std::move(first)};
}

Task<ApiResult<rpc::Subscription>> watch_events(ApiContext* api, ipc::EventsWatchParams params) {
    co_return rpc::Subscription{api->events->watch_events(params.delays, params.state)};
}

class LogStream final : public rpc::ItemStream {
  public:
    LogStream(LogLevel lowest, LogWatch::Scope scope) : watch_(lowest, scope) {}

    std::optional<Next> take() override {
        if (lines_.lines.empty()) lines_ = watch_.take();
        if (lines_.lines.empty()) return {};
        const LogLine line = std::move(lines_.lines.front());
        lines_.lines.pop_front();
        const ipc::LogEntry entry{line.level, epoch_millis(line.time), line.text};
        return rpc::Item{ipc::write_item<ipc::LogWatch>(entry), std::exchange(lines_.lost, 0)};
    }
    Task<> wait() override { return watch_.wait(); }

  private:
    LogWatch watch_;
    LogWatch::Lines lines_;
};

Task<ApiResult<rpc::Subscription>> watch_log(ApiContext*, ipc::LogWatchParams params) {
    const auto scope =
        params.ignore_log_level.value_or(false) ? LogWatch::Scope::Forced : LogWatch::Scope::AsSet;
    co_return rpc::Subscription{
        std::make_unique<LogStream>(params.level.value_or(LogLevel::Info), scope)};
}

}  // namespace

SERVE(CoreInit, init);
SERVE(CoreReleaseMemory, release_memory);
SERVE(CoreCapabilities, capabilities);
SERVE(CoreSetPressure, set_pressure);
SERVE(CoreLastWarnings, last_warnings);
SERVE(CoreStats, stats);
SERVE(EngineStart, start);
SERVE(EngineStop, stop);
SERVE(EngineState, watch_state);
SERVE(EventsWatch, watch_events);
SERVE(LogWatch, watch_log);

}  // namespace torvale
