#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "options/listener_config.h"
#include "options/listener_tls.h"

namespace torvale {

// A rendezvous server, with which servers behind a NAT register and where clients find them.
struct RealmListenerOptions : ListenerOptions {
    std::string token;
    uint64_t max_realms = 65536;
    uint64_t max_realms_per_ip = 4;
    std::string trusted_proxy_header;
    std::string name_pattern = "^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$";
    std::optional<ListenerTls> tls;
};

std::shared_ptr<const ListenerOptions> read_realm_listener(SectionReader& reader);

}  // namespace torvale
