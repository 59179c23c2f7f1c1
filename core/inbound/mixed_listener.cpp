#include "inbound/mixed_listener.h"

#include <array>
#include <string>
#include <utility>

#include "async/race.h"
#include "base/fault.h"
#include "base/number.h"
#include "net/prefixed_stream.h"
#include "net/stream_reader.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr uint8_t kSocks5 = 5;
constexpr size_t kLongestHead = 64 * 1024;
constexpr auto kHandshakeLimit = 30s;

struct Accepted {
    InboundKind kind;
    Address destination;
};

Task<Result<Accepted>> accept_socks5(StreamReader* reader, Stream* stream) {
    Bytes greeting = CO_TRY(co_await reader->need(2));
    const size_t greeting_size = 2 + greeting[1];
    CO_TRY(co_await reader->need(greeting_size));
    reader->consume(greeting_size);
    CO_TRY(co_await stream->write(std::array<uint8_t, 2>{kSocks5, 0}));

    Bytes request = CO_TRY(co_await reader->need(5));
    if (request[0] != kSocks5 || request[1] != 1) co_return fail(ErrorKind::Unsupported);
    const uint8_t type = request[3];
    if (type != 1 && type != 3 && type != 4) co_return fail(ErrorKind::InvalidData);
    const size_t start = type == 3 ? 5 : 4;
    const size_t length = type == 3 ? request[4] : type == 1 ? 4 : 16;
    request = CO_TRY(co_await reader->need(start + length + 2));
    const Bytes host = request.subspan(start, length);
    const auto port = uint16_t(request[start + length] << 8 | request[start + length + 1]);
    Address to = type == 3 ? Address::from_host_port(as_text(host), port)
                           : Address(SocketAddress{IpAddress::from_bytes(host), port});
    reader->consume(start + length + 2);
    CO_TRY(co_await stream->write(std::array<uint8_t, 10>{kSocks5, 0, 0, 1}));
    co_return Accepted{InboundKind::Socks5, std::move(to)};
}

Task<Result<Accepted>> accept_connect(StreamReader* reader, Stream* stream) {
    std::string_view head = as_text(reader->buffered());
    while (head.find("\r\n\r\n") == head.npos) {
        if (head.size() > kLongestHead) co_return fail(ErrorKind::InvalidData);
        head = as_text(CO_TRY(co_await reader->more()));
    }
    const std::string target(head.substr(0, head.find("\r\n")));
    reader->consume(head.find("\r\n\r\n") + 4);

    constexpr std::string_view kMethod = "CONNECT ";
    const size_t end = target.find(' ', kMethod.size());
    const size_t colon = target.rfind(':', end);
    if (!target.starts_with(kMethod) || end == target.npos || colon == target.npos)
        co_return fail(ErrorKind::Unsupported);
    const auto port =
        parse_number<uint16_t>(std::string_view(target).substr(colon + 1, end - colon - 1));
    if (!port) co_return fail(ErrorKind::InvalidData);
    Address to = Address::from_host_port(
        std::string_view(target).substr(kMethod.size(), colon - kMethod.size()), *port);
    CO_TRY(co_await stream->write(as_bytes("HTTP/1.1 200 Connection established\r\n\r\n")));
    co_return Accepted{InboundKind::Https, std::move(to)};
}

Task<Result<Accepted>> accept(StreamReader* reader, Stream* stream) {
    const Bytes first = CO_TRY(co_await reader->need(1));
    if (first[0] == kSocks5) co_return co_await accept_socks5(reader, stream);
    co_return co_await accept_connect(reader, stream);
}

Task<> serve(std::unique_ptr<TcpStream> stream, std::shared_ptr<InboundHandler> tunnel) {
    const auto source = stream->peer_address();
    if (!source) co_return;
    const auto inbound_address = stream->local_address();
    StreamReader reader(*stream);
    auto accepted = co_await timeout(kHandshakeLimit, accept(&reader, stream.get()));
    if (!accepted) co_return;
    InboundRequest request{.source = *source, .destination = std::move(accepted->destination)};
    request.inbound = std::make_shared<InboundInfo>(accepted->kind, "mixed");
    request.inbound_address = inbound_address;
    tunnel->handle_tcp(std::move(request), with_prefix(reader.take_rest(), std::move(stream)));
}

}  // namespace

Task<> MixedListener::run(TaskScope scope) {
    for (;;) {
        auto stream = co_await listener_->accept();
        if (stream) {
            scope.spawn_until_cancelled(serve(std::move(*stream), tunnel_));
            continue;
        }
        report_fault("mixed port: " + stream.error().text());
        co_await sleep(1s);
    }
}

}  // namespace torvale
