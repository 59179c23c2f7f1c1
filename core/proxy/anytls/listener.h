#pragma once

#include <string>
#include <vector>

#include "options/listener_config.h"
#include "options/listener_security.h"

namespace torvale {

struct AnyTlsListenerOptions : ListenerOptions {
    std::vector<Credential> users;
    std::string padding_scheme;  // empty: the default
    ListenerSecurity security;
};

std::shared_ptr<const ListenerOptions> read_anytls_listener(SectionReader& reader);

}  // namespace torvale
