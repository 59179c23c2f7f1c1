#pragma once

#include "links/link_nodes.h"
#include "links/link_url.h"
#include "links/node_view.h"

// What the links of several kinds have in common.
namespace torvale {

// A REALITY server passes whoever doesn't prove that he knows it on to the site that it looks like,
// login and all. So links without its key are refused, and those of kinds that don't speak REALITY.
Result<> read_link_reality(const LinkQuery& query, YamlMapping& node);
void write_link_reality(const NodeView& node, LinkParameters& parameters);
Result<> refuse_link_reality(const LinkQuery& query);

// The rest is of VMess and VLESS only.
Result<YamlMapping> read_stream_node(const LinkUrl& url, LinkNodes& nodes);

// Parameters for the node's security, its datagrams and its transport.
LinkParameters write_stream_parameters(const NodeView& node);

}  // namespace torvale
