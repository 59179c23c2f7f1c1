#pragma once

#include <span>
#include <string_view>

#include "proxy/kind.h"

namespace torvale {

std::span<const ProxyKind* const> proxy_kinds();  // in the order in which lists of them are shown

// The kind whose nodes or listeners profiles call so. Null: there is none.
const ProxyKind* find_node_kind(std::string_view type);
const ProxyKind* find_listener_kind(std::string_view type);

}  // namespace torvale
