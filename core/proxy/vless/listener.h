#pragma once

#include <optional>
#include <string>
#include <vector>

#include "crypto/uuid.h"
#include "options/listener_config.h"
#include "options/listener_mux.h"
#include "options/listener_security.h"
#include "options/listener_transport.h"
#include "options/xhttp_listener.h"

namespace torvale {

struct VlessListenerUser {
    std::string name;
    Uuid id;
    std::string flow;
};

struct VlessListenerOptions : ListenerOptions {
    std::vector<VlessListenerUser> users;
    std::string decryption;  // empty: there is none
    std::optional<XhttpListener> xhttp;
    ListenerSecurity security;
    ListenerMux mux;
    ListenerPaths paths;
};

std::shared_ptr<const ListenerOptions> read_vless_listener(SectionReader& reader);

}  // namespace torvale
