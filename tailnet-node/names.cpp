#include "tailnet-node/names.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/domain_name.h"

namespace torvale::tailnet {
namespace {

constexpr uint32_t kTtl = 60;  // seconds; machines come and go
constexpr uint16_t kDnsPort = 53;

// The addresses of one machine or record; absent: there is no such name.
std::optional<std::vector<std::string>> addresses_of(const Netmap& netmap,
                                                     const std::string& name) {
    std::vector<std::string> found;
    bool is_there = false;
    const auto look_at = [&](const Machine& machine) {
        if (normalize_domain_name(machine.dns_name) != name) return;
        is_there = true;
        std::ranges::copy(machine.addresses, std::back_inserter(found));
    };
    if (netmap.self) look_at(*netmap.self);
    std::ranges::for_each(netmap.peers, look_at);
    for (const NameRecord& record : netmap.dns.extra) {
        if (normalize_domain_name(record.name) != name) continue;
        is_there = true;
        found.push_back(record.value);
    }
    if (!is_there) return {};
    return found;
}

bool is_in_any(const std::string& name, const std::vector<std::string>& domains) {
    return std::ranges::any_of(domains, [&](const std::string& domain) {
        return is_in_domain(name, normalize_domain_name(domain));
    });
}

// Of the longest forwarded domain that the name is in.
std::optional<SocketAddress> server_for(const NameSettings& settings, const std::string& name) {
    size_t longest = 0;
    std::optional<SocketAddress> server;
    for (const auto& [domain, address] : settings.servers) {
        const auto ip = IpAddress::parse(address);
        if (!ip || domain.size() < longest || !is_in_domain(name, normalize_domain_name(domain)))
            continue;
        longest = domain.size();
        server = SocketAddress{*ip, kDnsPort};
    }
    return server;
}

}  // namespace

NameAnswer answer_name(const Netmap& netmap, const dns::Message& query) {
    if (query.questions.size() != 1) return {dns::respond(query, dns::Code::FormatError), {}};
    const dns::Question& question = query.questions[0];
    const std::string name = normalize_domain_name(question.name.text());
    if (const auto addresses = addresses_of(netmap, name)) {
        dns::Message response = dns::respond(query, dns::Code::NoError);
        response.authoritative = true;
        for (const std::string& text : *addresses) {
            const auto ip = IpAddress::parse(text);
            if (ip && question.type == (ip->is_v4() ? dns::Type::A : dns::Type::Aaaa))
                response.answers.push_back(dns::address_record(question.name, *ip, kTtl));
        }
        return {std::move(response), {}};
    }
    if (is_in_any(name, netmap.dns.local)) return {dns::respond(query, dns::Code::NameError), {}};
    if (const auto server = server_for(netmap.dns, name)) return {{}, server};
    return {dns::respond(query, dns::Code::Refused), {}};
}

}  // namespace torvale::tailnet
