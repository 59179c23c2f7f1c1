#pragma once

#include <string>
#include <vector>

#include "options/endpoint.h"
#include "outbound/node_config.h"

namespace torvale {

struct SshOptions : NodeOptions {
    Endpoint server;
    std::string username;
    std::string password;
    std::string private_key;
    std::string private_key_passphrase;
    std::vector<std::string> host_keys;
    std::vector<std::string> host_key_algorithms;
};

std::shared_ptr<const NodeOptions> read_ssh_options(SectionReader& reader);

}  // namespace torvale
