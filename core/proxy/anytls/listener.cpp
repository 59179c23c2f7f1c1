#include "proxy/anytls/listener.h"

#include "options/listener_users.h"

namespace torvale {

std::shared_ptr<const ListenerOptions> read_anytls_listener(SectionReader& reader) {
    AnyTlsListenerOptions options;
    options.users = read_login_map(reader);
    check_passwords(options.users, "anytls");
    options.padding_scheme = reader.text("padding-scheme");
    reader.not_applied("reality-config", "this type does not use REALITY");
    options.security = read_listener_security(reader, SecurityBlocks::AllButReality);
    require_security(reader, options.security,
                     "disallow using AnyTLS without certificates/shadow-tls/res-tls/jls/"
                     "allow-insecure config");
    return std::make_shared<AnyTlsListenerOptions>(std::move(options));
}

}  // namespace torvale
