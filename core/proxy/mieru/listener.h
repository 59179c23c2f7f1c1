#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/credential.h"
#include "options/listener_config.h"
#include "options/section_reader.h"

namespace torvale {

struct MieruListenerOptions : ListenerOptions {
    Network transport = Network::Tcp;
    std::vector<Credential> users;
    std::string traffic_pattern;
    bool requires_user_hint = false;
    std::chrono::seconds tcp_idle_timeout{0};  // 0: the default
};

std::shared_ptr<const ListenerOptions> read_mieru_listener(SectionReader& reader);

}  // namespace torvale
