#pragma once

#include <string>
#include <vector>

#include "crypto/uuid.h"
#include "options/listener_config.h"
#include "options/listener_mux.h"
#include "options/listener_security.h"
#include "options/listener_transport.h"

namespace torvale {

struct VmessListenerUser {
    std::string name;
    Uuid id;
};

struct VmessListenerOptions : ListenerOptions {
    std::vector<VmessListenerUser> users;
    ListenerSecurity security;
    ListenerMux mux;
    ListenerPaths paths;
};

std::shared_ptr<const ListenerOptions> read_vmess_listener(SectionReader& reader);

}  // namespace torvale
