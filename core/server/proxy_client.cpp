#include "server/proxy_client.h"

#include <utility>

#include "base/utf8.h"
#include "net/prefixed_stream.h"

namespace torvale {

InboundRequest ProxyClient::request(InboundKind kind, const Identity& identity,
                                    Address destination) const {
    InboundInfo inbound = context->inbound;
    inbound.kind = kind;
    inbound.user = identity.user;
    inbound.has_logged_in = identity.has_logged_in;
    InboundRequest request = request_of(addresses, std::move(inbound), std::move(destination));
    request.intercept_exempt = identity.is_host_program;
    return request;
}

void ProxyClient::hand_over(InboundRequest request) {
    context->tunnel->handle_tcp(std::move(request),
                                with_prefix(reader.take_rest(), std::move(stream)));
}

Result<Address> parse_destination(std::string_view host, uint16_t port) {
    host = host.substr(0, host.find_last_not_of('.') + 1);
    if (host.empty()) return fail(ErrorKind::InvalidData, "empty domain name");
    return Address::from_host_port(repair_utf8(std::string(host)), port);
}

}  // namespace torvale
