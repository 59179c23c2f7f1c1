#include "proxy/mieru/share_link.h"

#include "base/number.h"
#include "links/link_url.h"

namespace torvale {
namespace {

constexpr size_t kMostPorts = 50;  // each makes a node with all that the link says

constexpr const char* kOptions[] = {"multiplexing", "handshake-mode", "traffic-pattern"};

}  // namespace

// One link may stand for several nodes, one for each of its ports.
Result<> decode_mieru_link(std::string_view link, LinkNodes& nodes) {
    const LinkUrl url = TRY(parse_link_url(link));
    const auto ports = url.query.all("port"), transports = url.query.all("protocol");
    if (url.host.empty()) return fail(ErrorKind::InvalidData, "the link has no host");
    if (ports.empty() || ports.size() != transports.size())
        return fail(ErrorKind::InvalidData, "each port needs its protocol");
    if (ports.size() > kMostPorts)
        return fail(ErrorKind::InvalidData, "the link has too many ports");
    const std::string& profile = url.query.first("profile");
    const std::string name = !url.fragment.empty() ? url.fragment
                             : !profile.empty()    ? profile
                                                   : url.host;
    Result<> result;
    for (size_t i = 0; i < ports.size(); ++i) {
        std::string full_name = nodes.claim_name(name + ":" + ports[i] + "/" + transports[i]);
        const auto port = parse_written_number<int64_t>(ports[i]);
        const bool is_range = ports[i].contains('-');
        if (!is_range && !port) {
            result = fail(ErrorKind::InvalidData, "the port is not a number");
            continue;
        }
        YamlMapping node{{"name", std::move(full_name)},
                         {"type", "mieru"},
                         {"server", url.host},
                         {"transport", transports[i]},
                         {"udp", true},
                         {"username", url.username.value_or("")},
                         {"password", url.password.value_or("")}};
        if (is_range) {
            node.set("port-range", ports[i]);
        } else {
            node.set("port", *port);
        }
        for (auto key : kOptions)
            set_if_given(node, key, url.query.first(key));
        nodes.add(std::move(node));
    }
    return result;
}

std::string encode_mieru_link(const NodeView& node) {
    LinkParameters parameters;
    const std::string range = node.text("port-range"), transport = node.text("transport");
    parameters["port"] = range.empty() ? node.text("port") : range;
    parameters["protocol"] = transport.empty() ? "TCP" : transport;
    for (auto key : kOptions)
        add_if_given(parameters, key, node.text(key));
    return write_link({.scheme = "mierus",
                       .user_info = write_user_info(node.text("username"), node.text("password")),
                       .address = bracket_host(node.text("server")),
                       .parameters = std::move(parameters),
                       .name = node.text("name")});
}

}  // namespace torvale
