#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/credential.h"
#include "options/listener_config.h"
#include "options/section_reader.h"

// Options of the listeners that speak no protocol of their own, but those of the profile's ports.
namespace torvale {

// HTTP, SOCKS, or both on one port.
struct ProxyPortOptions : ListenerOptions {
    std::optional<std::vector<Credential>> users;  // absent: those of the profile's ports
    std::optional<bool> udp;
};

struct TransparentPortOptions : ListenerOptions {
    bool udp = true;
};

// A port whose connections all go to one target.
struct FixedTargetOptions : ListenerOptions {
    std::string target;
    bool tcp = false;
    bool udp = false;
};

std::shared_ptr<const ListenerOptions> read_http_listener(SectionReader& reader);
std::shared_ptr<const ListenerOptions> read_socks_listener(SectionReader& reader);  // or both
std::shared_ptr<const ListenerOptions> read_transparent_listener(SectionReader& reader);
std::shared_ptr<const ListenerOptions> read_fixed_target_listener(SectionReader& reader);

}  // namespace torvale
