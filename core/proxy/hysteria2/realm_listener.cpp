#include "proxy/hysteria2/realm_listener.h"

#include <fmt/format.h>

#include "base/text.h"
#include "options/section_reader.h"
#include "regex/pattern.h"

namespace torvale {

std::shared_ptr<const ListenerOptions> read_realm_listener(SectionReader& reader) {
    RealmListenerOptions options;
    options.token = reader.required_text("token");
    options.max_realms = reader.lenient_number("max-realms", options.max_realms);
    options.max_realms_per_ip =
        reader.lenient_number("max-realms-per-ip", options.max_realms_per_ip);
    options.trusted_proxy_header = reader.text("trusted-proxy-header");
    if (auto pattern = reader.optional_text("realm-name-pattern"))
        options.name_pattern = std::move(*pattern);
    if (auto pattern = Pattern::compile(options.name_pattern); !pattern)
        throw OptionRefusal(fmt::format("invalid realm name pattern {}: {}",
                                        quote(options.name_pattern), pattern.error().text()));
    options.tls = read_listener_tls(reader);
    (void)reader.texts("alpn");  // checked, but without effect
    return std::make_shared<RealmListenerOptions>(std::move(options));
}

}  // namespace torvale
