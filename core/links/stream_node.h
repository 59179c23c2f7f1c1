#pragma once

#include "links/link_nodes.h"
#include "links/link_url.h"
#include "links/node_view.h"

// What the links of VMess and VLESS have in common.
namespace torvale {

Result<YamlMapping> read_stream_node(const LinkUrl& url);

// Parameters for the node's security, its datagrams and its transport.
LinkParameters write_stream_parameters(const NodeView& node);

}  // namespace torvale
