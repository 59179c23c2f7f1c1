#pragma once

#include <memory>

#include "proxy/shadowsocks/old_key.h"
#include "proxy/ssr/disguise.h"
#include "proxy/ssr/framing.h"
#include "proxy/ssr/node.h"

namespace torvale::ssr {

// What a node's options say, layer by layer.
struct NodeLayers {
    std::shared_ptr<const Account> account;
    std::shared_ptr<const shadowsocks::OldKey> key;
    std::shared_ptr<const DisguiseSettings> disguise;
};

Result<NodeLayers> read_layers(const ShadowsocksROptions& options);

}  // namespace torvale::ssr
