#include "options/endpoint.h"

#include <fmt/format.h>

namespace torvale {

std::string read_ports(SectionReader& reader, const Endpoint& server, std::string_view key,
                       std::string_view type) {
    std::string ports = reader.text(key);
    if (server.port == 0 && ports.empty())
        throw OptionError(fmt::format("{}: either 'port' or '{}' must be set", type, key));
    return ports;
}

}  // namespace torvale
