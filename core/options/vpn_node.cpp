#include "options/vpn_node.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/host_port.h"
#include "base/text.h"

namespace torvale {

std::string read_stack_congestion(SectionReader& reader) {
    auto block = reader.section("ip-stack");
    if (!block) return "";
    std::string name = block->text("congestion-controller");
    if (equal_ignoring_case(name, "bbr3"))
        reader.remark(fmt::format(
            "ip-stack.congestion-controller {} is not available, so cubic runs instead", name));
    return name;
}

std::optional<PlainDnsServer> parse_plain_dns_server(std::string_view text) {
    PlainDnsServer server;
    if (text.starts_with("tcp://")) server.network = Network::Tcp;
    if (text.starts_with("tcp://") || text.starts_with("udp://")) text.remove_prefix(6);

    HostPort parts{text, 53};
    if (text.starts_with('[') && text.ends_with(']')) {
        parts.host = text.substr(1, text.size() - 2);
    } else if (!IpAddress::parse(text)) {
        auto written = parse_host_port(text);
        if (!written) return {};
        parts = *written;
    }
    auto ip = IpAddress::parse(parts.host);
    if (!ip) return {};
    server.address = {*ip, parts.port};
    return server;
}

std::vector<PlainDnsServer> choose_dns_servers(SectionReader& reader,
                                               const std::vector<std::string>& servers) {
    std::vector<PlainDnsServer> chosen;
    std::vector<std::string> skipped;
    for (size_t i = 0; i < servers.size(); ++i) {
        if (auto server = parse_plain_dns_server(servers[i])) {
            chosen.push_back(*server);
        } else {
            skipped.push_back(fmt::format("dns[{}]", i));
        }
    }
    if (!skipped.empty() && !chosen.empty())
        reader.remark(fmt::format("{} skipped: only plain UDP and TCP servers are used",
                                  fmt::join(skipped, ", ")));
    return chosen;
}

}  // namespace torvale
