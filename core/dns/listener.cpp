#include "dns/listener.h"

#include <chrono>
#include <utility>

#include "async/race.h"
#include "base/host_port.h"
#include "net/accept.h"
#include "net/stream_reader.h"

namespace torvale {

using dns::QueryDatagram;
using dns::QuerySocket;

namespace {

using namespace std::chrono_literals;

constexpr size_t kMostWaiting = 10'000;  // queries that came over UDP
constexpr int kMostOnOneConnection = 128;
constexpr auto kFirstQueryLimit = 2s;
constexpr auto kNextQueryLimit = 8s;
constexpr auto kWriteLimit = 2s;

// Answers that are ready at once leave together.
struct UdpService {
    std::shared_ptr<DnsListener> listener;
    QuerySocket& socket;
    std::shared_ptr<DnsWireHandler> answers;
    size_t waiting = 0;
    std::vector<QueryDatagram>* batch = nullptr;  // set while queries of one batch are begun
};

Task<> answer(std::shared_ptr<UdpService> service, QueryDatagram query) {
    struct Place {
        size_t& taken;
        explicit Place(size_t& count) : taken(++count) {}
        ~Place() { --taken; }
    } place(service->waiting);
    auto answer = co_await service->answers->answer(std::move(query.message), Network::Udp,
                                                    {ResolvePurpose::App});
    if (!answer) co_return;
    query.message = std::move(*answer);
    if (service->batch) {
        service->batch->push_back(std::move(query));
        co_return;
    }
    std::vector<QueryDatagram> alone;
    alone.push_back(std::move(query));
    co_await service->socket.send(std::move(alone));
}

Task<> serve_udp(std::shared_ptr<UdpService> service, TaskScope scope) {
    for (;;) {
        std::vector<QueryDatagram> queries = co_await service->socket.receive();
        std::vector<QueryDatagram> ready;
        service->batch = &ready;
        for (QueryDatagram& query : queries)
            if (service->waiting < kMostWaiting)
                scope.start_until_cancelled(answer(service, std::move(query)));
        service->batch = nullptr;
        if (!ready.empty()) co_await service->socket.send(std::move(ready));
        co_await Yield{};
    }
}

Task<Result<std::vector<uint8_t>>> read_query(StreamReader* reader) {
    const Bytes length = CO_TRY(co_await reader->need(2));
    const size_t size = size_t{2} + (length[0] << 8 | length[1]);
    const Bytes query = CO_TRY(co_await reader->need(size)).first(size).subspan(2);
    std::vector<uint8_t> copy(query.begin(), query.end());
    reader->consume(size);
    co_return copy;
}

Task<> serve_tcp(std::unique_ptr<TcpStream> stream, std::shared_ptr<DnsWireHandler> answers) {
    StreamReader reader(*stream);
    for (int i = 0; i < kMostOnOneConnection; ++i) {
        auto query = co_await timeout(i ? kNextQueryLimit : kFirstQueryLimit, read_query(&reader));
        if (!query) co_return;
        if (query->empty()) continue;
        auto answer =
            co_await answers->answer(std::move(*query), Network::Tcp, {ResolvePurpose::App});
        if (!answer && answer.error().kind == ErrorKind::InvalidInput) continue;  // no query at all
        if (!answer || answer->size() > UINT16_MAX) co_return;
        const uint8_t length[] = {uint8_t(answer->size() >> 8), uint8_t(answer->size())};
        answer->insert(answer->begin(), std::begin(length), std::end(length));
        if (!co_await timeout(kWriteLimit, stream->write(*answer))) co_return;
    }
}

}  // namespace

std::optional<SocketAddress> parse_dns_listen(std::string_view where) {
    const auto parts = parse_host_port(where);
    if (!parts) return {};
    const auto ip = IpAddress::parse(parts->host.empty()          ? "::"
                                     : parts->host == "localhost" ? "127.0.0.1"
                                                                  : parts->host);
    if (!ip) return {};
    return SocketAddress{*ip, parts->port};
}

Result<std::shared_ptr<DnsListener>> DnsListener::open(std::string_view where) {
    auto address = parse_dns_listen(where);
    if (!address) return fail(ErrorKind::InvalidInput, "invalid input parameter");
    const bool is_for_all = address->ip == IpAddress{IpAddress::Family::V6};
    auto udp = QuerySocket::open(*address);
    if (!udp && is_for_all && udp.error().kind != ErrorKind::AddressInUse &&
        udp.error().kind != ErrorKind::PermissionDenied) {
        address->ip = IpAddress();  // a system without IPv6
        udp = QuerySocket::open(*address);
    }
    auto listener = std::make_shared<DnsListener>();
    listener->udp_ = TRY(std::move(udp));
    listener->tcp_ = TRY(TcpListener::open(listener->address(), {.ipv4_too = is_for_all}));
    return listener;
}

void DnsListener::start(std::shared_ptr<DnsListener> listener, TaskScope scope,
                        std::shared_ptr<DnsWireHandler> answers) {
    scope.spawn_until_cancelled(
        serve_udp(std::make_shared<UdpService>(listener, *listener->udp_, answers), scope));
    scope.spawn_until_cancelled(
        accept_from(std::shared_ptr<TcpListener>(listener, listener->tcp_.get()),
                    [scope, answers](std::unique_ptr<TcpStream> stream) {
                        scope.spawn_until_cancelled(serve_tcp(std::move(stream), answers));
                    }));
}

}  // namespace torvale
