#include "quic/client.h"

#include <utility>

#include "async/race.h"
#include "quic/driver.h"

namespace torvale::quic {

constexpr auto kHandshakeLimit = std::chrono::seconds(5);

Task<Result<std::shared_ptr<Connection>>> connect(std::unique_ptr<PacketSession> session,
                                                  SocketAddress server, ClientOptions options,
                                                  DialContext context, TaskScope scope) {
    struct Owner {
        std::shared_ptr<TlsConnector> connector;
        std::unique_ptr<TlsClientHandshake> handshake;
    };
    const auto owner = std::make_shared<Owner>(std::move(options.tls));
    const auto until = context.deadline.value_or(Clock::now() + kHandshakeLimit);
    owner->handshake =
        CO_TRY(co_await owner->connector->begin(std::move(options.host), std::move(context)));
    const auto driver =
        CO_TRY(Driver::to_server(std::make_shared<Port>(std::move(session)), server,
                                 {owner->handshake->session(), owner}, options.transport));
    auto connection = std::make_shared<Connection>(driver);
    if (!scope.spawn(Driver::run(driver, scope.token()))) co_return fail(ErrorKind::Cancelled);
    const Result<> outcome = co_await timeout(until - Clock::now(), driver->shake_hands());
    if (!outcome) co_return fail(owner->handshake->explain(outcome.error()));
    co_return connection;
}

}  // namespace torvale::quic
