#include "inbound/proxy_port.h"

#include "async/race.h"
#include "proxy/http/server.h"
#include "proxy/socks5/server.h"
#include "server/proxy_client.h"

namespace torvale {

Task<> ProxyPort::handle(std::unique_ptr<Stream> stream, PeerAddresses addresses,
                         std::shared_ptr<const ServerContext> context) {
    const IpAddress& ip = addresses.remote.ip;
    const std::shared_ptr<const AccessPolicy> access = access_->share();
    if (!own_users_ && !access->admits(ip)) co_return;
    ProxyClient client{std::move(stream),
                       addresses,
                       std::move(context),
                       own_users_ ? Login(*own_users_) : Login(*access, ip),
                       own_users_ ? nullptr : access_,
                       datagrams_};
    const auto first = co_await timeout(kHandshakeLimit, client.reader.need(1));
    if (!first) co_return;
    const uint8_t protocol = (*first)[0];
    const bool is_socks = protocol == 4 || protocol == 5;

    // Whatever went wrong, the client has been told what there is to tell.
    if (is_socks && socks_)
        (void)co_await (protocol == 5 ? serve_socks5(&client) : serve_socks4(&client));
    else if (http_)
        (void)co_await serve_http(&client, tls_.get());
}

}  // namespace torvale
