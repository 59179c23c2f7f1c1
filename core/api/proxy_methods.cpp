#include <algorithm>
#include <chrono>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "api/method.h"
#include "api/values.h"
#include "async/runtime.h"
#include "base/number_ranges.h"
#include "base/text.h"
#include "base/unless_empty.h"
#include "ipc/proxies.h"
#include "outbound/proxy_control.h"
#include "platform/home.h"
#include "profile/raw_profile.h"
#include "yaml/json.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using ipc::ApiResult;

ipc::GroupInfo view(const GroupView& group) {
    return {.name = group.name,
            .type = group.type,
            .now = group.now,
            .all = group.all,
            .test_url = group.test_url,
            .expected_status = unless_empty(group.expected_status),
            .fixed = group.fixed,
            .hidden = group.hidden,
            .icon = group.icon,
            .empty_fallback = group.empty_fallback};
}

ipc::NodeInfo view(const ListedNode& node) {
    return {node.name, node.type, unless_empty(node.provider)};
}

template <class Views>
auto views(const Views& list) {
    std::vector<decltype(view(list.front()))> result;
    for (const auto& item : list)
        result.push_back(view(item));
    return result;
}

ProxyListing listing(const Engine& engine) {
    const auto proxies = engine.proxies();
    return proxies ? proxies->listing({}) : ProxyListing{};
}

ipc::ProxyListing view(const ProxyListing& listing) {
    return {listing.order, views(listing.groups), views(listing.nodes)};
}

Task<ApiResult<ipc::ProxyListing>> groups(ApiContext* api, ipc::Nothing) {
    co_return view(listing(*api->engine));
}

// What is new or different in `now`.
template <class Item>
std::vector<Item> changed(const std::vector<Item>& now, const std::vector<Item>& before) {
    std::map<std::string_view, const Item*> known;
    for (const Item& item : before)
        known[item.name] = &item;
    std::vector<Item> result;
    for (const Item& item : now) {
        const auto found = known.find(item.name);
        if (found == known.end() || !(*found->second == item)) result.push_back(item);
    }
    return result;
}

// The names that only `before` has, among groups or among nodes.
template <class Item>
void add_removed(const std::vector<Item>& now, const std::vector<Item>& before,
                 std::vector<std::string>& removed) {
    std::set<std::string_view> present;
    for (const Item& item : now)
        present.insert(item.name);
    for (const Item& item : before)
        if (!present.contains(item.name)) removed.push_back(item.name);
}

// Gathers for a moment what changes together, and sends what is different then.
class ProxyStream final : public rpc::ItemStream {
  public:
    ProxyStream(ApiContext& api, ProxyListing listed)
        : api_(api), routes_(api.events->watch_routes()), listed_(std::move(listed)) {}

    std::optional<Next> take() override {
        if (!std::exchange(is_due_, false)) return {};
        ProxyListing now = listing(*api_.engine);
        ipc::ProxyDelta delta{.groups = views(changed(now.groups, listed_.groups)),
                              .nodes = views(changed(now.nodes, listed_.nodes))};
        if (now.order != listed_.order) delta.order = now.order;
        add_removed(now.groups, listed_.groups, delta.removed);
        add_removed(now.nodes, listed_.nodes, delta.removed);
        std::ranges::sort(delta.removed);
        listed_ = std::move(now);
        if (!delta.order && delta.groups.empty() && delta.nodes.empty() && delta.removed.empty())
            return {};
        return rpc::Item{ipc::write_item<ipc::ProxyWatch>(delta)};
    }

    Task<> wait() override {
        while (!routes_->take())
            co_await routes_->wait();
        co_await sleep(250ms);
        while (routes_->take()) {
        }
        is_due_ = true;
    }

  private:
    ApiContext& api_;
    std::unique_ptr<rpc::ItemStream> routes_;
    ProxyListing listed_;
    bool is_due_ = false;
};

Task<ApiResult<rpc::Subscription>> watch(ApiContext* api, ipc::StreamCredit) {
    ProxyListing listed = listing(*api->engine);
    std::string snapshot = ipc::write_snapshot<ipc::ProxyWatch>(view(listed));
    co_return rpc::Subscription{std::make_unique<ProxyStream>(*api, std::move(listed)),
                                std::move(snapshot)};
}

ipc::ApiError selection_error(const Error& error, const ipc::ProxySelectParams& params) {
    switch (error.kind) {
        case ErrorKind::NotFound:
            return ipc::ApiError::not_found("group", params.group);
        case ErrorKind::Unsupported:
            return {ipc::Conflict{"not_selectable"}, error.text()};
        case ErrorKind::InvalidInput:
            return ipc::ApiError::not_found("proxy", params.proxy);
        default:
            return api_error(error);
    }
}

Task<ApiResult<ipc::ProxySelectResult>> select(ApiContext* api, ipc::ProxySelectParams params) {
    if (!api->engine->proxies()) co_return fail(ipc::ApiError::not_found("group", params.group));
    const auto selected = co_await api->engine->select_member(params.group, params.proxy, kHost);
    if (!selected) co_return fail(selection_error(selected.error(), params));
    co_return ipc::ProxySelectResult{selected->changed, selected->seq};
}

// The first entry of this name in the stored profile.
Result<YamlMapping> find_in_profile(const Home& home, const std::string& name) {
    const RawProfile profile = TRY(load_raw_profile(TRY(home.read("config.yaml"))));
    for (const YamlValue& entry : profile.proxies) {
        const YamlValue* own = entry.mapping()->find("name");
        if (own && own->text() && *own->text() == name) return *entry.mapping();
    }
    return YamlMapping();
}

Task<ApiResult<ipc::ProxyDefinitionResult>> definition(ApiContext* api,
                                                       ipc::ProxyDefinitionParams params) {
    const std::string name = params.name;
    const auto not_found = [&] { return fail(ipc::ApiError::not_found("proxy", name)); };
    CO_TRY(require_init(*api->engine));
    if (const auto proxies = api->engine->proxies()) {
        const auto entry = co_await proxies->provider_entry(name);
        if (!entry) co_return not_found();
        if (*entry) co_return ipc::ProxyDefinitionResult{json::Raw{to_json(YamlValue(**entry))}};
    }
    const YamlMapping entry =
        CO_TRY(api_result(co_await run_blocking([home = api->engine->home(), name] {
                              return find_in_profile(*home, name);
                          }),
                          api_rejection));
    if (entry.empty()) co_return not_found();
    co_return ipc::ProxyDefinitionResult{json::Raw{to_json(YamlValue(entry))}};
}

std::vector<ipc::DelayRecord> view(const std::vector<DelayRecord>& history) {
    std::vector<ipc::DelayRecord> records;
    for (const DelayRecord& record : history)
        records.push_back({int64_t(epoch_millis(record.time)),
                           uint16_t(std::min<int64_t>(record.delay.count(), 65535))});
    return records;
}

Task<ApiResult<ipc::ProxyStatesResult>> states(ApiContext* api, ipc::ProxyStatesParams params) {
    ipc::ProxyStatesResult result;
    const auto proxies = api->engine->proxies();
    if (!proxies || (params.names && params.names->empty())) co_return result;
    for (const ProxyState& state :
         proxies->states(params.names.value_or(std::vector<std::string>{}))) {
        ipc::ProxyState& shown = result.proxies.emplace_back(
            ipc::ProxyState{state.name, state.udp, state.alive, view(state.history), {}});
        for (const UrlHealth& health : state.extra)
            shown.extra.push_back({health.url, health.alive, view(health.history)});
    }
    co_return result;
}

// What all tests of one call have in common.
template <class Params>
ApiResult<DelayTest> read_test(const Engine& engine, const Params& params) {
    DelayTest test{.url = std::string(trim(params.url.value_or(""))), .goes_by_groups = true};
    if (test.url.empty()) test.url = engine.test_url();
    if (const uint64_t timeout = params.timeout.value_or(0)) test.timeout = test_limit(timeout);
    auto expected = parse_number_ranges(params.expected.value_or("*"), UINT16_MAX);
    if (!expected)
        return fail(ipc::ApiError(ipc::InvalidParams{"expected"}, "invalid status ranges"));
    test.expected = *std::move(expected);
    return test;
}

Task<ipc::DelayResult> run_test(std::shared_ptr<ProxyControl> proxies, DelayTest test) {
    ipc::DelayResult result{test.name, test.url, ipc::kDelayFailed};
    if (!proxies) co_return result;
    const auto delay = co_await proxies->test_delay(std::move(test));
    if (delay)
        result.value = int32_t(std::min<int64_t>(delay->count(), INT32_MAX));
    else if (delay.error().kind == ErrorKind::TimedOut)
        result.value = ipc::kDelayTimedOut;
    co_return result;
}

Task<ApiResult<ipc::DelayResult>> test_delay(ApiContext* api, ipc::DelayTestParams params) {
    DelayTest test = CO_TRY(read_test(*api->engine, params));
    test.name = std::move(params.proxy);
    co_return co_await run_test(api->engine->proxies(), std::move(test));
}

// A queue that tasks of its own fill. Dropping it stops them.
class DelayRun final : public EventQueue {
  public:
    DelayRun(size_t capacity, Token stop)
        : EventQueue(ipc::DelayRun::kStreamClass, capacity), stop(std::move(stop)) {}
    ~DelayRun() override { stop.cancel(); }

    const Token stop;
};

struct RunState {
    DelayRun* run;  // gone once `stop` is cancelled
    Token stop;
    std::shared_ptr<ProxyControl> proxies;
    DelayTest test;
    std::vector<std::string> names;
    size_t next = 0;
    size_t running = 0;
};

Task<> test_in_turn(std::shared_ptr<RunState> state) {
    while (state->next < state->names.size()) {
        DelayTest test = state->test;
        test.name = state->names[state->next++];
        ipc::DelayFinished finished{co_await run_test(state->proxies, std::move(test))};
        if (state->stop.is_cancelled()) co_return;
        state->run->push(ipc::write_item<ipc::DelayRun>(std::move(finished)));
    }
    if (--state->running > 0) co_return;
    state->run->push(ipc::write_item<ipc::DelayRun>(ipc::DelayRunDone{}));
    state->run->close();
}

Task<ApiResult<rpc::Subscription>> run_delays(ApiContext* api, ipc::DelayRunParams params) {
    DelayTest test = CO_TRY(read_test(*api->engine, params));
    auto run = std::make_unique<DelayRun>(params.proxies.size() + 8, api->scope.token().child());
    auto state = std::make_shared<RunState>(run.get(), run->stop, api->engine->proxies(),
                                            std::move(test), std::move(params.proxies));
    const size_t most = std::max<size_t>(state->names.size(), 1);
    state->running = std::clamp<size_t>(params.concurrency.value_or(UINT32_MAX), 1, most);
    const TaskScope scope = api->scope.with_token(run->stop);
    for (size_t i = state->running; i > 0; --i)
        scope.spawn_until_cancelled(test_in_turn(state));
    co_return rpc::Subscription{std::move(run)};
}

}  // namespace

SERVE(ProxyGroups, groups);
SERVE(ProxyWatch, watch);
SERVE(ProxySelect, select);
SERVE(ProxyDefinition, definition);
SERVE(ProxyStates, states);
SERVE(DelayTest, test_delay);
SERVE(DelayRun, run_delays);

}  // namespace torvale
