#pragma once

#include "proxy/kind.h"
#include "proxy/ssh/client.h"
#include "proxy/ssh/node.h"

namespace torvale {

inline constexpr ProxyKind kSshKind{.node = {"ssh", {"Ssh"}, read_ssh_options, build_ssh}};

}  // namespace torvale
