#pragma once

#include <string>
#include <string_view>

#include "base/error.h"
#include "links/link_nodes.h"
#include "links/node_view.h"

// Links of HTTP and SOCKS nodes, which say nothing but a login and an address.
namespace torvale {

Result<YamlMapping> decode_login_link(std::string_view link, std::string_view type,
                                      LinkNodes& nodes);
std::string encode_login_link(std::string_view scheme, const NodeView& node);

}  // namespace torvale
