#include "proxy/mieru/request.h"

#include <utility>

#include "async/race.h"
#include "net/prefixed_stream.h"
#include "net/stream_reader.h"
#include "proxy/mieru/broken.h"
#include "proxy/mieru/datagrams.h"
#include "proxy/mieru/protocol.h"
#include "server/client_request.h"

namespace torvale::mieru {
namespace {

struct Request {
    Command command;
    Address destination;
};

Task<Result<Request>> read_request(StreamReader* reader) {
    constexpr size_t kHead = 3;
    const Bytes head = CO_TRY(co_await reader->need(1));
    if (head[0] != kVersion) co_return broken("invalid socks5 version");
    const auto command = Command(CO_TRY(co_await reader->need(kHead))[1]);
    reader->consume(kHead);
    co_return Request{command, CO_TRY(co_await read_address(reader, kSocksAddrCodec))};
}

}  // namespace

Task<> serve_session(std::unique_ptr<Stream> session, std::string user, PeerAddresses client,
                     std::shared_ptr<const ServerContext> context) {
    constexpr std::chrono::seconds kLimit{10};
    constexpr uint8_t kUnderstood[] = {kVersion, 0, 0, 1, 0, 0, 0, 0, 0, 0};
    StreamReader reader(*session);
    auto request = co_await timeout(kLimit, read_request(&reader));
    if (!request || !co_await session->write(kUnderstood)) co_return;
    if (request->command != Command::Connect && request->command != Command::Datagrams) co_return;
    ClientRequest wanted{.stream = with_prefix(reader.take_rest(), std::move(session)),
                         .destination = std::move(request->destination),
                         .user = std::move(user)};
    if (request->command == Command::Datagrams)
        wanted.datagrams = std::make_unique<SessionFraming>();
    co_await serve_request(std::move(wanted), client, std::move(context));
}

}  // namespace torvale::mieru
