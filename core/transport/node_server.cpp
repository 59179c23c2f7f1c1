#include "transport/node_server.h"

#include <utility>

namespace torvale {

Task<Result<std::unique_ptr<Stream>>> connect_to(NodeServer server, DialContext context) {
    if (!server.tls)
        co_return co_await dial_node_server(server.dial, std::move(context), server.address);
    auto secured = CO_TRY(
        co_await open_tls([&] { return dial_node_server(server.dial, context, server.address); },
                          server.tls, server.address.host_text(), context));
    if (context.trace) context.trace->mark(ConnectionPhase::DialEnd);
    co_return std::move(secured.stream);
}

}  // namespace torvale
