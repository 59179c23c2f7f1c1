/*
 * Finds the DNS servers to ask. The ones in /etc/resolv.conf are taken unless all of them are on
 * this machine; then the lists behind the local service are tried. Each text becomes addresses on
 * port 53, without repeats.
 */
#include "platform/dns_servers.h"

#include <net/if.h>

#include <algorithm>

#include "base/text.h"
#include "platform/files.h"

namespace torvale {
namespace {

// Written by the usual services: the addresses behind their own.
constexpr const char* kBehindStubs[] = {"/run/systemd/resolve/resolv.conf",
                                        "/run/NetworkManager/no-stub-resolv.conf"};

std::vector<SocketAddress> read_servers(const char* path) {
    return parse_resolv_conf(read_file(path, 64 * 1024).value_or(""));
}

}  // namespace

std::vector<SocketAddress> parse_resolv_conf(std::string_view text) {
    std::vector<SocketAddress> servers;
    for (const std::string_view line : Split(text, '\n')) {
        constexpr std::string_view kKeyword = "nameserver";
        if (!trim(line).starts_with(kKeyword)) continue;
        std::string_view host = trim(trim(line).substr(kKeyword.size()));
        host = host.substr(0, host.find_first_of(" \t"));
        // From "fe80::1%eth0" come the address fe80::1 and the zone eth0. Without a "%" the zone
        // is empty, for which if_nametoindex gives 0.
        const auto [address, zone] =
            split_once(host, "%").value_or(std::pair(host, std::string_view()));
        const auto ip = IpAddress::parse(address);
        if (!ip) continue;
        const SocketAddress server{*ip, 53, if_nametoindex(std::string(zone).c_str())};
        if (std::ranges::find(servers, server) == servers.end()) servers.push_back(server);
    }
    return servers;
}

std::vector<SocketAddress> system_dns_servers() {
    const auto servers = read_servers("/etc/resolv.conf");
    // An empty list passes this too, so an unreadable file also leads to the others.
    if (std::ranges::all_of(servers, [](const auto& server) { return server.ip.is_loopback(); }))
        for (const char* path : kBehindStubs)
            if (auto behind = read_servers(path); !behind.empty()) return behind;
    return servers;
}

}  // namespace torvale
