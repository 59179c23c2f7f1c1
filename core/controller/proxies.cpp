#include <chrono>
#include <map>
#include <memory>
#include <utility>

#include "async/task_set.h"
#include "base/number.h"
#include "base/number_ranges.h"
#include "controller/endpoints.h"
#include "controller/shapes.h"

namespace torvale::controller {
namespace {

using Millis = std::chrono::milliseconds;

// What GET .../delay asks for. Nothing: the request makes no sense.
template <class Number>
std::optional<DelayTest> read_test(const Call& call) {
    DelayTest test;
    test.url = call.param("url").value_or("");
    const auto timeout = parse_written_number<Number>(call.param("timeout").value_or(""));
    if (!timeout) return {};
    test.timeout = Millis(std::max<Number>(*timeout, 0));
    auto expected = parse_number_ranges(call.param("expected").value_or("*"), UINT16_MAX);
    if (!expected) return {};
    test.expected = *std::move(expected);
    return test;
}

Task<http::Reply> test_group(Call call, const GroupView group,
                             std::shared_ptr<ProxyControl> proxies) {
    // A test frees the group from a choice made by hand.
    if (group.fixed && !group.fixed->empty())
        (void)co_await call.api->engine->select_member(group.name, "", kOrigin);
    const auto test = read_test<int32_t>(call);
    if (!test) co_return invalid_body();

    std::map<std::string, int64_t> delays;
    if (test->timeout > Millis(0)) {
        constexpr size_t kAtOnce = 10;
        TaskSet<Result<Millis>> running;
        const auto start = [&](size_t member) {
            DelayTest one = *test;
            one.name = group.all[member];
            one.provider = group.providers[member];  // others may have nodes of the same name
            running.start(proxies->test_delay(std::move(one)));
        };
        size_t started = 0;
        while (started < std::min(group.all.size(), kAtOnce))
            start(started++);
        for (size_t finished = 0; finished < group.all.size(); ++finished) {
            const auto [member, delay] = co_await running.next();
            if (delay && delay->count() > 0) delays[group.all[member]] = delay->count();
            if (started < group.all.size()) start(started++);
        }
    }
    if (delays.empty()) co_return error_reply(504, "get delay: all proxies timeout");
    co_return json_reply(json::write(delays));
}

Task<http::Reply> select(Call call, const GroupView* group) {
    const auto body = co_await read_json(call.request);
    const auto* name = body ? body->find<std::string>("name") : nullptr;
    if (!name) co_return invalid_body();
    if (!group || !group->is_selectable()) co_return error_reply(400, "Must be a Selector");
    const std::string& member = *name;
    if (!member.empty() && std::ranges::count(group->all, member) == 0)
        co_return error_reply(400, "Selector update error: proxy not exist");
    const auto selected = co_await call.api->engine->select_member(group->name, member, kOrigin);
    if (!selected) co_return error_reply(400, "Selector update error: " + selected.error().text());
    co_return empty_reply(204);
}

void write_all(json::Writer& out, const ProxySnapshot& snapshot) {
    out.begin_object();
    out.key("proxies");
    out.begin_object();
    for (const ListedNode& node : snapshot.listing.nodes) {
        if (snapshot.group(node.name)) continue;
        out.key(node.name);
        write_node(out, node, snapshot.state(node.name));
    }
    for (const GroupView& group : snapshot.listing.groups) {
        out.key(group.name);
        write_group(out, group, snapshot.state(group.name));
    }
    out.end_object();
    out.end_object();
}

void write_groups(json::Writer& out, const ProxySnapshot& snapshot) {
    out.begin_object();
    out.key("proxies");
    out.begin_array();
    for (const GroupView& group : snapshot.listing.groups)
        write_group(out, group, snapshot.state(group.name));
    out.end_array();
    out.end_object();
}

}  // namespace

Task<http::Reply> test_delay(Call call, std::string name, std::string provider) {
    auto test = read_test<int16_t>(call);
    if (!test) co_return invalid_body();
    if (test->timeout <= Millis(0)) co_return error_reply(504, "Timeout");
    test->name = std::move(name);
    test->provider = std::move(provider);
    const auto proxies = call.api->engine->proxies();
    if (!proxies) co_return error_reply(503, "An error occurred in the delay test");
    const auto delay = co_await proxies->test_delay(std::move(*test));
    if (!delay && delay.error().kind == ErrorKind::TimedOut) co_return error_reply(504, "Timeout");
    if (!delay || delay->count() == 0)
        co_return error_reply(503, "An error occurred in the delay test");
    co_return json_reply(json::write(std::map<std::string, int64_t>{{"delay", delay->count()}}));
}

Task<http::Reply> answer_proxies(Call call) {
    const auto proxies = call.api->engine->proxies();
    if (call.path.size() == 1 && !call.is("GET")) co_return method_not_allowed();
    if (!proxies) co_return not_found();
    ProxySnapshot snapshot(*proxies, call.name_at(1));
    if (call.path.size() == 1)
        co_return co_await long_json_reply(
            [snapshot = std::move(snapshot)](json::Writer& out) { write_all(out, snapshot); });

    const std::string& name = call.path[1];
    const GroupView* group = snapshot.group(name);
    const ListedNode* node = snapshot.node(name);
    if (!group && !node) co_return not_found();
    if (call.path.size() == 3 && call.path[2] == "delay" && call.is("GET"))
        co_return co_await test_delay(call, name);
    if (call.path.size() > 2) co_return method_not_allowed();
    if (call.is("GET")) {
        std::string json;
        json::Writer out(json);
        if (group)
            write_group(out, *group, snapshot.state(name));
        else
            write_node(out, *node, snapshot.state(name));
        co_return json_reply(std::move(json));
    }
    if (call.is("PUT")) co_return co_await select(call, group);
    if (!call.is("DELETE")) co_return method_not_allowed();
    if (!group || !group->fixed) co_return invalid_body();
    const auto cleared = co_await call.api->engine->select_member(name, "", kOrigin);
    co_return cleared ? empty_reply(204) : invalid_body();
}

Task<http::Reply> answer_groups(Call call) {
    const auto proxies = call.api->engine->proxies();
    if (!proxies) co_return not_found();
    ProxySnapshot snapshot(*proxies, call.name_at(1));
    if (call.path.size() == 1)
        co_return co_await long_json_reply(
            [snapshot = std::move(snapshot)](json::Writer& out) { write_groups(out, snapshot); });
    const GroupView* group = snapshot.group(call.path[1]);
    if (!group) co_return not_found();
    if (call.path.size() == 3 && call.path[2] == "delay")
        co_return co_await test_group(call, *group, proxies);
    if (call.path.size() > 2) co_return no_such_page();
    std::string json;
    json::Writer out(json);
    write_group(out, *group, snapshot.state(group->name));
    co_return json_reply(std::move(json));
}

}  // namespace torvale::controller
