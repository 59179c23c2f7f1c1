#pragma once

#include <string>
#include <vector>

#include "options/listener_config.h"
#include "options/listener_mux.h"
#include "options/listener_security.h"
#include "options/simple_obfs.h"

namespace torvale {

struct ShadowsocksListenerOptions : ListenerOptions {
    std::string cipher;
    std::string password;
    std::vector<Credential> users;
    bool udp = true;
    ObfsDisguise obfuscation = ObfsDisguise::None;
    ListenerSecurity security;
    ListenerMux mux;
};

std::shared_ptr<const ListenerOptions> read_shadowsocks_listener(SectionReader& reader);

}  // namespace torvale
