#pragma once

#include <cstdint>
#include <string>

#include "options/listener_config.h"
#include "options/listener_security.h"
#include "options/simple_obfs.h"
#include "proxy/snell/mode.h"

namespace torvale {

struct SnellListenerOptions : ListenerOptions {
    std::string psk;
    uint8_t version = 4;  // 1 to 6
    SnellMode mode = SnellMode::Default;
    bool udp = true;
    ObfsDisguise obfuscation = ObfsDisguise::None;
    std::string obfuscation_host;
    ListenerSecurity security;
};

std::shared_ptr<const ListenerOptions> read_snell_listener(SectionReader& reader);

}  // namespace torvale
