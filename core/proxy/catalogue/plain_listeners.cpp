#include "proxy/catalogue/plain_listeners.h"

#include "options/listener_tls.h"
#include "options/listener_users.h"
#include "options/reality_listener.h"

namespace torvale {
namespace {

bool uses_reality(SectionReader& reader) {
    try {
        return read_reality_listener(reader).has_value();
    } catch (const OptionRefusal&) {
        return true;
    }
}

void refuse_tls(SectionReader& reader) {
    const bool tls = read_listener_tls(reader).has_value();
    const bool reality = uses_reality(reader);
    if (tls && reality) throw OptionError("certificate is unavailable in reality");
    if (tls) throw OptionRefusal("TLS on an HTTP or SOCKS listener is not served yet");
    if (reality) throw OptionRefusal("option 'reality-config' is not served yet");
}

std::optional<std::vector<Credential>> read_users(SectionReader& reader) {
    if (!reader.has("users")) return {};
    return read_logins(reader, Logins::Complete);
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_http_listener(SectionReader& reader) {
    ProxyPortOptions options;
    options.users = read_users(reader);
    options.udp = false;
    refuse_tls(reader);
    return std::make_shared<ProxyPortOptions>(std::move(options));
}

std::shared_ptr<const ListenerOptions> read_socks_listener(SectionReader& reader) {
    ProxyPortOptions options;
    options.users = read_users(reader);
    options.udp = reader.optional_flag("udp");
    refuse_tls(reader);
    return std::make_shared<ProxyPortOptions>(std::move(options));
}

std::shared_ptr<const ListenerOptions> read_transparent_listener(SectionReader& reader) {
    TransparentPortOptions options;
    options.udp = reader.optional_flag("udp").value_or(true);
    return std::make_shared<TransparentPortOptions>(std::move(options));
}

std::shared_ptr<const ListenerOptions> read_fixed_target_listener(SectionReader& reader) {
    FixedTargetOptions options;
    for (auto key : {"network", "target"})
        reader.require(key);
    for (const std::string& network : reader.texts("network")) {
        if (network == "tcp") {
            options.tcp = true;
        } else if (network == "udp") {
            options.udp = true;
        } else {
            reader.note(kListenerOption, "network", "unknown network type " + network,
                        ProfileWarning::Level::Warning);
        }
    }
    options.target = reader.text("target");
    return std::make_shared<FixedTargetOptions>(std::move(options));
}

}  // namespace torvale
