#include "dns/dns_parts.h"

#include <utility>

#include "base/domain_name.h"

namespace torvale::dns {

bool FakeIps::is_of(const IpAddress& address, std::string_view host) const {
    const auto& pool = address.is_v4() ? v4 : v6;
    const std::string* known = pool ? pool->host_of(address) : nullptr;
    return known && *known == normalize_domain_name(host);
}

Resolver& DnsParts::resolver_for(ResolvePurpose purpose) const {
    if (purpose == ResolvePurpose::Direct && direct) return *direct;
    if (purpose == ResolvePurpose::ProxyServer && proxy_server) return *proxy_server;
    return *main;
}

Task<Result<Answer>> ask_mesh_or_servers(PartsPtr parts, Message query, Asker asker) {
    if (parts->mesh && !query.questions.empty()) {
        const std::string name = query.questions[0].name.text();
        if (CO_TRY(co_await belongs_to_mesh(parts->mesh, name))) {
            Message answer = CO_TRY(co_await ask_mesh(parts->mesh, std::move(query)));
            answer.edns.reset();
            co_return Answer{std::make_shared<const Message>(std::move(answer))};
        }
    }
    co_return co_await parts->resolver_for(asker.purpose)
        .answer(std::move(query), std::move(asker));
}

}  // namespace torvale::dns
