#pragma once

#include "links/link_nodes.h"
#include "links/link_url.h"
#include "links/node_view.h"

// What the links of VMess, VLESS and Trojan have in common.
namespace torvale {

// Fails without the server's key: the login would go to the site that the server looks like.
Result<> read_link_reality(const LinkQuery& query, YamlMapping& node);
void write_link_reality(const NodeView& node, LinkParameters& parameters);

// The rest is of VMess and VLESS only.
Result<YamlMapping> read_stream_node(const LinkUrl& url, LinkNodes& nodes);

// Parameters for the node's security, its datagrams and its transport.
LinkParameters write_stream_parameters(const NodeView& node);

}  // namespace torvale
