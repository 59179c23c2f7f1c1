#include <algorithm>
#include <utility>

#include "controller/endpoints.h"
#include "controller/shapes.h"

namespace torvale::controller {
namespace {

using Kind = ProviderView::Kind;

std::vector<ProviderView> providers_of(const Engine& engine, Kind kind) {
    std::vector<ProviderView> providers = engine.providers().list();
    std::erase_if(providers, [&](const ProviderView& one) {
        return one.kind != kind || one.vehicle == ProviderView::Vehicle::Inline;
    });
    return providers;
}

std::string write_node_or_group(const ProxySnapshot& snapshot, const ListedNode* node,
                                const GroupView* group) {
    std::string json;
    json::Writer out(json);
    if (node)
        write_node(out, *node, snapshot.state(node->name));
    else
        write_group(out, *group, snapshot.state(group->name));
    return json;
}

Task<http::Reply> update(Call call, Kind kind) {
    const auto updated = co_await call.api->engine->providers().update(kind, call.path[2]);
    if (updated) co_return empty_reply(204);
    co_return error_reply(503, api_error(updated.error()).message);
}

// The profile's own nodes and groups, as a provider that can't be updated.
Task<http::Reply> answer_default(Call call, const ProxyControl* proxies) {
    const size_t depth = call.path.size() - 3;
    if (call.is("PUT") && depth == 0) co_return empty_reply(204);
    if (!call.is("GET")) co_return method_not_allowed();
    if (depth == 1 && call.path[3] == "healthcheck") co_return empty_reply(204);
    if (!proxies) co_return not_found();
    ProxySnapshot snapshot(*proxies, call.name_at(3));
    if (depth == 0)
        co_return co_await long_json_reply([snapshot = std::move(snapshot)](json::Writer& out) {
            write_default_provider(out, snapshot);
        });
    const ListedNode* node = snapshot.node(call.path[3]);
    if (node && !node->provider.empty()) node = nullptr;
    const GroupView* group = call.path[3] == "GLOBAL" ? nullptr : snapshot.group(call.path[3]);
    if (!node && !group) co_return not_found();
    if (depth == 1) co_return json_reply(write_node_or_group(snapshot, node, group));
    if (depth == 2 && call.path[4] == "healthcheck")
        co_return co_await test_delay(call, call.path[3]);
    co_return no_such_page();
}

Task<http::Reply> answer_one(Call call, const ProviderView* provider, const ProxyControl* proxies) {
    const size_t depth = call.path.size() - 3;
    if (call.is("PUT") && depth == 0) co_return co_await update(call, Kind::Proxy);
    if (!call.is("GET")) co_return method_not_allowed();
    if (depth == 1 && call.path[3] == "healthcheck") {
        (void)co_await call.api->engine->providers().check(provider->name);
        co_return empty_reply(204);
    }
    auto nodes = proxies->provider_nodes(provider->name, call.name_at(3));
    if (depth == 0)
        co_return co_await long_json_reply(
            [provider = *provider, nodes = std::move(nodes)](json::Writer& out) {
                write_proxy_provider(out, provider, nodes);
            });
    if (depth > 2 || (depth == 2 && call.path[4] != "healthcheck")) co_return no_such_page();
    if (nodes.empty()) co_return not_found();
    const auto& [node, state] = nodes.front();
    if (depth == 2) co_return co_await test_delay(call, node.name, provider->name);
    std::string json;
    json::Writer out(json);
    write_node(out, node, &state);
    co_return json_reply(std::move(json));
}

Task<http::Reply> answer_proxy_providers(Call call) {
    const auto proxies = call.api->engine->proxies();
    if (call.path.size() > 2 && call.path[2] == "default")
        co_return co_await answer_default(call, proxies.get());

    const auto providers = providers_of(*call.api->engine, Kind::Proxy);
    if (call.path.size() == 2) {
        if (!call.is("GET")) co_return method_not_allowed();
        if (!proxies) co_return not_found();
        std::vector<std::vector<ProxyControl::ProviderNode>> nodes;
        for (const ProviderView& provider : providers)
            nodes.push_back(proxies->provider_nodes(provider.name, {}));
        co_return co_await long_json_reply([snapshot = ProxySnapshot(*proxies), providers,
                                            nodes = std::move(nodes)](json::Writer& out) {
            out.begin_object();
            out.key("providers");
            out.begin_object();
            for (size_t i = 0; i < providers.size(); ++i) {
                out.key(providers[i].name);
                write_proxy_provider(out, providers[i], nodes[i]);
            }
            out.key("default");
            write_default_provider(out, snapshot);
            out.end_object();
            out.end_object();
        });
    }
    const auto provider = std::ranges::find(providers, call.path[2], &ProviderView::name);
    if (provider == providers.end() || !proxies) co_return not_found();
    co_return co_await answer_one(call, &*provider, proxies.get());
}

Task<http::Reply> answer_rule_providers(Call call) {
    const auto providers = providers_of(*call.api->engine, Kind::Rule);
    if (call.is("PUT") && call.path.size() == 3) {
        if (std::ranges::count(providers, call.path[2], &ProviderView::name) == 0)
            co_return not_found();
        co_return co_await update(call, Kind::Rule);
    }
    if (!call.is("GET") || call.path.size() != 2) co_return method_not_allowed();
    std::string json;
    json::Writer out(json);
    out.begin_object();
    out.key("providers");
    out.begin_object();
    for (const ProviderView& provider : providers) {
        out.key(provider.name);
        write_rule_provider(out, provider);
    }
    out.end_object();
    out.end_object();
    co_return json_reply(std::move(json));
}

}  // namespace

Task<http::Reply> answer_providers(Call call) {
    if (call.path[1] == "rules") return answer_rule_providers(std::move(call));
    return answer_proxy_providers(std::move(call));
}

}  // namespace torvale::controller
