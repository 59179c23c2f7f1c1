#pragma once

#include <string>
#include <string_view>

#include "base/error.h"
#include "links/link_nodes.h"
#include "links/node_view.h"

namespace torvale {

Result<> decode_ssr_link(std::string_view link, LinkNodes& nodes);
std::string encode_ssr_link(const NodeView& node);  // empty: there is no link for it

}  // namespace torvale
