#include "server/multiplexer.h"

#include <string_view>
#include <utility>
#include <vector>

#include "async/race.h"
#include "log/log.h"
#include "mux/padded_stream.h"
#include "mux/requests.h"
#include "net/headed_stream.h"
#include "net/prefixed_stream.h"
#include "net/reserved_names.h"
#include "server/proxy_client.h"

namespace torvale {
namespace {

// What all streams of one client have in common.
struct MuxClient {
    std::string user;
    bool takes_datagrams;
    ListenerMux settings;
    PeerAddresses addresses;
    std::shared_ptr<const ServerContext> context;
};

// No system that this core runs on can be told to send at a fixed rate.
Task<Result<>> refuse_rates(std::unique_ptr<Stream> stream, bool is_enabled) {
    StreamReader reader(*stream);
    CO_TRY(co_await reader.need(8));
    const std::string_view why = is_enabled ? "enable TCP Brutal: this server can't do that"
                                            : "brutal is not enabled by the server";
    std::vector<uint8_t> answer{0, uint8_t(why.size())};
    answer.insert(answer.end(), why.begin(), why.end());
    CO_TRY(co_await stream->write(answer));
    co_return co_await stream->shutdown();
}

Task<> serve_stream(std::shared_ptr<const MuxClient> client, std::unique_ptr<Stream> stream) {
    StreamReader reader(*stream);
    auto request = co_await timeout(kHandshakeLimit, MuxStreamRequest::read(&reader));
    if (!request) co_return;
    stream = std::make_unique<HeadedStream>(Buffer::copy_of(kMuxAccepted),
                                            with_prefix(reader.take_rest(), std::move(stream)));
    ClientRequest asked{.destination = request->destination,
                        .user = client->user,
                        .takes_datagrams = client->takes_datagrams};
    if (request->carries == MuxStreamRequest::Carries::Datagrams) {
        asked.datagrams = std::make_unique<SinglePeerFraming>(request->destination);
    } else if (request->carries == MuxStreamRequest::Carries::AddressedDatagrams) {
        asked.datagrams = std::make_unique<AddressedFraming>(kSocksAddrCodec);
    } else if (const auto* name = request->destination.domain();
               name && name->name == kRateExchange.host) {
        (void)co_await timeout(
            kHandshakeLimit, refuse_rates(std::move(stream), client->settings.brutal.has_value()));
        co_return;
    }
    asked.stream = std::move(stream);
    co_await serve_request(std::move(asked), client->addresses, client->context);
}

Task<Result<>> serve_session(std::unique_ptr<Stream> stream,
                             std::shared_ptr<const MuxClient> client) {
    StreamReader reader(*stream);
    const auto request = CO_TRY(co_await MuxSessionRequest::read(&reader));
    if (client->settings.padding && !request.padding)
        co_return fail(ErrorKind::InvalidData, "non-padded connection rejected");
    stream = with_prefix(reader.take_rest(), std::move(stream));
    if (request.padding) stream = std::make_unique<PaddedStream>(std::move(stream));

    // Whatever is served within the connection ends with it.
    struct End {
        Token token;
        ~End() { token.cancel(); }
    } end{client->context->scope.token().child()};
    co_await serve_mux_session(
        request.protocol, std::move(stream),
        [client,
         scope = client->context->scope.with_token(end.token)](std::unique_ptr<Stream> accepted) {
            scope.spawn_until_cancelled(serve_stream(client, std::move(accepted)));
        });
    co_return Result<>{};
}

}  // namespace

Task<> serve_multiplexed(ClientRequest request, PeerAddresses client,
                         std::shared_ptr<const ServerContext> context) {
    const auto ended = co_await serve_session(
        std::move(request.stream),
        std::make_shared<const MuxClient>(std::move(request.user), request.takes_datagrams,
                                          *request.mux, client, context));
    if (!ended) log_debug("{}: sing-mux session: {}", context->inbound.name, ended.error().text());
}

}  // namespace torvale
