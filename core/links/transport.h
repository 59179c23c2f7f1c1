#pragma once

#include <string>
#include <string_view>

#include "links/link_url.h"
#include "links/node_view.h"
#include "yaml/value.h"

// The transports of a node: `network` and its block of options in a profile, `type` and what
// belongs to it in a link.
namespace torvale {

// The network that links name, in which an HTTP upgrade is one of its own.
std::string link_network(const NodeView& node);

// What links of VMess and VLESS say. The first fails for early data that is no number.
Result<> read_link_transport(const LinkQuery& query, YamlMapping& node);
void write_link_transport(const NodeView& node, LinkParameters& parameters);

YamlMapping make_grpc_options(YamlValue service);
YamlMapping make_h2_options(std::string_view path, std::string_view host);
YamlMapping make_http_options(std::string_view path, std::string_view host,
                              std::string_view method);

// A header that makes requests look like a browser's.
YamlMapping browser_headers();

// An HTTP upgrade is written as a WebSocket without frames. Both give the node's options `ws` their
// place and begin with the node's network set as the link names it.
void settle_upgrade(YamlMapping& node, YamlMapping& ws);
void set_early_data(YamlMapping& ws, int64_t bytes);

std::optional<int64_t> parse_early_data(std::string_view text);

}  // namespace torvale
