#pragma once

#include <optional>
#include <vector>

#include "options/listener_config.h"
#include "options/listener_mux.h"
#include "options/listener_security.h"
#include "options/listener_transport.h"
#include "proxy/trojan/cipher.h"

namespace torvale {

struct TrojanListenerOptions : ListenerOptions {
    std::vector<Credential> users;
    std::optional<TrojanCipher> cipher;
    ListenerSecurity security;
    ListenerMux mux;
    ListenerPaths paths;
};

std::shared_ptr<const ListenerOptions> read_trojan_listener(SectionReader& reader);

}  // namespace torvale
