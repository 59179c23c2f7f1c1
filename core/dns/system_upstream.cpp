#include "dns/system_upstream.h"

#include <algorithm>
#include <utility>

#include "async/runtime.h"
#include "dns/local_servers.h"
#include "dns/plain_upstream.h"
#include "dns/server_choice.h"

namespace torvale::dns {
namespace {

constexpr std::chrono::seconds kAskAgainAfter{1};

}  // namespace

Task<std::vector<SocketAddress>> SystemServers::list(std::shared_ptr<SystemServers> servers) {
    if (servers->given_) co_return *servers->given_;
    if (auto& found = servers->found_) {
        if (Clock::now() - found->at < kAskAgainAfter) co_return found->servers;
        found->at = Clock::now();  // whoever comes while they are read does with the last ones
    }
    auto read = servers->without_excluded(co_await run_blocking(servers->read_));
    if (!read.empty()) servers->found_ = {read, Clock::now()};
    // There are none for a moment while somebody writes their list.
    co_return servers->found_ ? servers->found_->servers : std::vector<SocketAddress>();
}

void SystemServers::give(std::vector<SocketAddress> servers) {
    given_ = without_excluded(std::move(servers));
    forget();
}

std::vector<SocketAddress> SystemServers::without_excluded(
    std::vector<SocketAddress> servers) const {
    std::erase_if(servers, [&](const SocketAddress& server) {
        return std::ranges::find(excluded_, server.ip) != excluded_.end();
    });
    return servers;
}

SystemUpstream::SystemUpstream(std::shared_ptr<SystemServers> servers,
                               std::vector<SocketAddress> otherwise,
                               std::shared_ptr<const DialEnvironment> environment)
    : servers_(std::move(servers)),
      otherwise_(std::move(otherwise)),
      environment_(std::move(environment)),
      dialer_(std::make_shared<UpstreamDialer>(environment_, UpstreamDialer::Way::Direct, "",
                                               nullptr)) {}

Task<Result<Message>> SystemUpstream::exchange(Message query, Asker asker) {
    std::vector<SocketAddress> servers = co_await SystemServers::list(servers_);
    std::erase_if(servers, [&](const auto& server) { return dialer_->leads_back(server); });
    asked_others_ = servers.empty() && !otherwise_.empty();
    if (asked_others_) servers = otherwise_;
    UpstreamGroup group;
    for (const SocketAddress& server : servers)
        group.push_back(
            with_local_server(std::make_shared<PlainUpstream>(server, Network::Udp, dialer_),
                              server.ip, environment_));
    asked_ = group;
    if (group.empty()) co_return fail(ErrorKind::Other, "no system DNS servers");
    co_return CO_TRY(co_await ask_group(std::move(group), std::move(query), std::move(asker)))
        .message;
}

std::string SystemUpstream::name() const {
    std::string text = asked_others_ ? "system[defaultNS](" : "system(";
    for (const auto& upstream : asked_)
        text += (text.ends_with('(') ? "" : ",") + upstream->name();
    return text + ")";
}

}  // namespace torvale::dns
