#include "proxy/trojan/listener.h"

#include "options/listener_users.h"

namespace torvale {

std::shared_ptr<const ListenerOptions> read_trojan_listener(SectionReader& reader) {
    TrojanListenerOptions options;
    reader.require("users");
    reader.each_section("users", [&](SectionReader& user) {
        user.require("password");
        options.users.push_back({user.text("username"), user.text("password")});
        user.finish();
    });
    check_passwords(options.users, "trojan");
    options.cipher = read_trojan_cipher(reader, "ss-option");
    if (options.cipher && options.cipher->password.empty()) throw OptionRefusal("empty password");
    options.security = read_listener_security(reader, SecurityBlocks::All);
    if (!options.cipher)
        require_security(reader, options.security,
                         "disallow using Trojan without any certificates/shadow-tls/res-tls/jls/"
                         "reality/ss/allow-insecure config");
    options.mux = read_listener_mux(reader);
    options.paths = read_listener_paths(reader);
    return std::make_shared<TrojanListenerOptions>(std::move(options));
}

}  // namespace torvale
