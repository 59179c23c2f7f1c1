#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "api/context.h"
#include "controller/replies.h"
#include "http/url.h"

// One function for each area of the controller. They read the request, ask the engine and shape the
// answer; nothing else here knows HTTP.
namespace torvale::controller {

class ConnectionListing;

struct Call {
    std::shared_ptr<ApiContext> api;
    http::Request* request;
    std::weak_ptr<ConnectionListing>* listing;  // that all streams share, while there are any
    std::vector<std::string> path;              // the decoded segments

    const std::string& method() const { return request->head.method; }
    bool is(std::string_view method) const { return request->head.method == method; }
    // The segment at this place, for those who ask for one name; none when the path ends before.
    std::span<const std::string> name_at(size_t place) const {
        return path.size() > place ? std::span(path).subspan(place, 1)
                                   : std::span<const std::string>();
    }
    std::optional<std::string> param(std::string_view name) const {
        return http::query_param(request->head.target, name);
    }
};

inline constexpr uint8_t kOrigin = uint8_t(ipc::ChangeOrigin::Controller);  // of changes

using Endpoint = Task<http::Reply> (*)(Call);

Task<http::Reply> answer_configs(Call call);      // /configs and below
Task<http::Reply> answer_proxies(Call call);      // /proxies and below
Task<http::Reply> answer_groups(Call call);       // GET /group and below
Task<http::Reply> answer_providers(Call call);    // /providers/proxies and /providers/rules
Task<http::Reply> answer_connections(Call call);  // /connections and below
Task<http::Reply> update_geo_databases(Call call);
Task<http::Reply> answer_dns_query(Call call);
Task<http::Reply> list_rules(Call call);
Task<http::Reply> disable_rules(Call call);

// Endless answers: over a WebSocket where the client asks for one, else in pieces.
http::Reply stream_traffic(const Call& call);
http::Reply stream_memory(const Call& call);
http::Reply stream_log(const Call& call);
http::Reply stream_connections(const Call& call);

// The delay of one name, as GET .../delay answers it; with a provider, of its node.
Task<http::Reply> test_delay(Call call, std::string name, std::string provider = {});

Task<http::Reply> route(Call call);

}  // namespace torvale::controller
