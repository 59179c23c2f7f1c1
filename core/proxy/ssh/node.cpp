#include "proxy/ssh/node.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_ssh_options(SectionReader& reader) {
    SshOptions options;
    options.server = read_endpoint(reader);
    options.username = reader.required_text("username");
    options.password = reader.text("password");
    options.private_key = reader.text("private-key");
    options.private_key_passphrase = reader.text("private-key-passphrase");
    options.host_keys = reader.texts("host-key");
    options.host_key_algorithms = reader.texts("host-key-algorithms");
    return std::make_shared<SshOptions>(std::move(options));
}

}  // namespace torvale
