#pragma once

#include "links/link_url.h"
#include "links/node_view.h"
#include "yaml/value.h"

// Options of the xhttp transport. Links have the simple ones as parameters of their own and all
// others in one parameter, a JSON object in which every option has another name.
namespace torvale {

YamlMapping read_link_xhttp(const LinkQuery& query);  // what is of the wrong kind is left out
void write_link_xhttp(const NodeView& xhttp, LinkParameters& parameters);

}  // namespace torvale
