#include "dns/listener.h"

#include <chrono>
#include <utility>

#include "async/race.h"
#include "dns/message.h"
#include "dns/stream_message.h"
#include "net/accept.h"
#include "options/bind_address.h"

namespace torvale {

using dns::QueryDatagram;
using dns::QuerySocket;

namespace {

using namespace std::chrono_literals;

// Queries that came over UDP: more than the resolver asks at once, which ends the older ones.
constexpr size_t kMostWaiting = 20'000;

// Answers that are ready at once leave together.
struct UdpService {
    std::shared_ptr<DnsListener> listener;
    QuerySocket& socket;
    std::shared_ptr<DnsWireHandler> answers;
    DnsListener::Admits admits;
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
        for (QueryDatagram& query : queries) {
            if (!service->admits(query.route.client.ip)) continue;
            if (service->waiting < kMostWaiting) {
                scope.start_until_cancelled(answer(service, std::move(query)));
                continue;
            }
            // Without room to wait, it is answered at once or not at all.
            const Token now = scope.token().child();
            scope.with_token(now).start_until_cancelled(answer(service, std::move(query)));
            now.cancel();
        }
        service->batch = nullptr;
        if (!ready.empty()) co_await service->socket.send(std::move(ready));
        co_await Yield{};
    }
}

struct TimelyAnswers final : DnsWireHandler {
    const std::shared_ptr<DnsWireHandler> answers;

    explicit TimelyAnswers(std::shared_ptr<DnsWireHandler> a) : answers(std::move(a)) {}

    Task<Result<std::vector<uint8_t>>> answer(std::vector<uint8_t> query, Network transport,
                                              Asker asker) override {
        auto response = co_await timeout(5s, answers->answer(query, transport, std::move(asker)));
        if (response || response.error().kind == ErrorKind::InvalidInput)  // no query at all
            co_return response;
        dns::Message failure = dns::respond(CO_TRY(dns::decode(query)), dns::Code::ServerFailure);
        failure.recursion_available = true;
        co_return dns::encode(failure);
    }
};

}  // namespace

std::shared_ptr<DnsWireHandler> in_time(std::shared_ptr<DnsWireHandler> answers) {
    return std::make_shared<TimelyAnswers>(std::move(answers));
}

Task<> serve_dns(std::unique_ptr<Stream> stream, std::shared_ptr<DnsWireHandler> answers,
                 QueryLimits limits, Asker asker) {
    StreamReader reader(*stream);
    for (int i = 0; i < limits.queries; ++i) {
        auto query = co_await timeout(i ? limits.next_query : limits.first_query,
                                      dns::read_message(&reader));
        if (!query) co_return;
        if (query->empty()) continue;
        auto answer = co_await answers->answer(std::move(*query), Network::Tcp, asker);
        if (!answer && answer.error().kind == ErrorKind::InvalidInput) continue;  // no query at all
        if (!answer) co_return;
        auto written = dns::write_message(stream.get(), std::move(*answer));
        if (!co_await timeout(limits.write, std::move(written))) co_return;
    }
}

Result<std::shared_ptr<DnsListener>> DnsListener::open(std::string_view where) {
    constexpr IpAddress kAll{IpAddress::Family::V6};
    auto address = parse_bind_address(where, kAll);
    if (!address) return fail(ErrorKind::InvalidInput, "invalid input parameter");
    const bool is_for_all = address->ip == kAll;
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
                        std::shared_ptr<DnsWireHandler> answers, Admits admits) {
    scope.spawn_until_cancelled(
        serve_udp(std::make_shared<UdpService>(listener, *listener->udp_, answers, admits), scope));
    scope.spawn_until_cancelled(accept_from(
        std::shared_ptr<TcpListener>(listener, listener->tcp_.get()),
        [scope, answers, admits](std::unique_ptr<TcpStream> stream) {
            const auto client = stream->peer_address();
            if (!client || !admits(client->ip)) return;
            scope.spawn_until_cancelled(serve_dns(std::move(stream), answers, kForAnybody));
        }));
}

}  // namespace torvale
