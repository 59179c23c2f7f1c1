#include "proxy/vless/listener.h"

#include "options/listener_users.h"

namespace torvale {
namespace {

VlessListenerUser read_user(SectionReader& reader) {
    reader.require("uuid");
    std::string name = reader.text("username");
    const std::string id = reader.text("uuid");
    std::string flow = reader.text("flow");
    reader.finish();
    return {std::move(name), parse_listener_user_id(id, "vless"), std::move(flow)};
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_vless_listener(SectionReader& reader) {
    VlessListenerOptions options;
    reader.require("users");
    reader.each_section("users",
                        [&](SectionReader& user) { options.users.push_back(read_user(user)); });
    options.decryption = reader.text("decryption");
    if (options.decryption == "none") options.decryption.clear();
    options.xhttp = read_xhttp_listener(reader);
    options.security = read_listener_security(reader, SecurityBlocks::All);
    if (options.decryption.empty())
        require_security(reader, options.security,
                         "disallow using Vless without any certificates/shadow-tls/res-tls/jls/"
                         "reality/decryption/allow-insecure config");
    options.mux = read_listener_mux(reader);
    options.paths = read_listener_paths(reader);
    return std::make_shared<VlessListenerOptions>(std::move(options));
}

}  // namespace torvale
