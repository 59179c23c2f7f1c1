#include "server/proxy_port.h"

#include "async/race.h"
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

std::shared_ptr<const ListenerOptions> read_http_port(SectionReader& reader) {
    ProxyPortOptions options;
    options.users = read_users(reader);
    refuse_tls(reader);
    return std::make_shared<ProxyPortOptions>(std::move(options));
}

std::shared_ptr<const ListenerOptions> read_socks_port(SectionReader& reader) {
    ProxyPortOptions options;
    options.users = read_users(reader);
    options.udp = reader.optional_flag("udp").value_or(true);
    refuse_tls(reader);
    return std::make_shared<ProxyPortOptions>(std::move(options));
}

Task<> ProxyPort::handle(std::unique_ptr<Stream> stream, PeerAddresses addresses,
                         std::shared_ptr<const ServerContext> context) {
    const IpAddress& ip = addresses.remote.ip;
    const std::shared_ptr<const AccessPolicy> access = supplies_.access->share();
    if (!own_users_ && !access->admits(ip)) co_return;
    ProxyClient client{std::move(stream),
                       addresses,
                       std::move(context),
                       own_users_ ? Login(*own_users_) : Login(*access, ip),
                       own_users_ ? nullptr : supplies_.access,
                       datagrams_,
                       supplies_.tls.get()};
    if (co_await timeout(kHandshakeLimit, client.reader.need(1))) (void)co_await serve_(&client);
}

InboundServer build_proxy_port(ProxyPort::Serve serve, const ListenerOptions* options,
                               const ServerSupplies& supplies) {
    static const ProxyPortOptions kGeneral;
    const auto& own = options ? static_cast<const ProxyPortOptions&>(*options) : kGeneral;
    std::optional<UserTable> users;
    if (own.users) users = user_table(*own.users);
    return {.streams = std::make_shared<ProxyPort>(serve, std::move(users), own.udp, supplies)};
}

}  // namespace torvale
