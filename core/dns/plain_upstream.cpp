#include "dns/plain_upstream.h"

#include <chrono>
#include <utility>

#include "async/race.h"
#include "base/random.h"

namespace torvale::dns {
namespace {

using namespace std::chrono_literals;

Task<Result<Message>> receive_answer(PacketSession* session, SocketAddress server, Message query) {
    for (;;)
        for (const Datagram& datagram : CO_TRY(co_await session->receive())) {
            const SocketAddress* from = datagram.peer.socket();
            if (!from || from->ip != server.ip || from->port != server.port) continue;
            auto answer = decode(datagram.data.data());
            if (answer && answer->id == query.id && is_answer_to(query, *answer))
                co_return std::move(*answer);
        }
}

// Clients that ask again get no second exchange, so a datagram that is lost must be made up for
// here. Ends only when nothing can be sent.
Task<Error> send_until_dropped(PacketSession* session, SocketAddress server,
                               std::vector<uint8_t> query) {
    for (auto pause = 1s;; pause *= 2) {
        DatagramBatch batch;
        batch.push_back({Buffer::copy_of(query, Buffer::kDatagramHeadRoom), server});
        if (auto sent = co_await session->send(std::move(batch)); !sent) co_return sent.error();
        co_await sleep(pause);
    }
}

}  // namespace

Task<Result<Message>> PlainUpstream::exchange(Message query, Asker asker) {
    if (auto own = co_await dialer_->answer_here(server_, query, asker)) co_return std::move(*own);
    const uint16_t id = std::exchange(query.id, uint16_t(random_below(0x10000)));
    Result<Message> answer = fail(ErrorKind::Other);
    if (transport_ == Network::Udp) answer = co_await exchange_udp(query, asker);
    if (transport_ == Network::Tcp ||
        (answer ? answer->truncated : dialer_->needs_tcp(answer.error())))
        answer = co_await exchange_tcp(std::move(query), std::move(asker));
    if (answer) answer->id = id;
    co_return answer;
}

Task<Result<Message>> PlainUpstream::exchange_udp(Message query, Asker asker) {
    const SocketAddress server = CO_TRY(co_await dialer_->addresses_of(server_, asker)).front();
    const auto session = CO_TRY(co_await dialer_->open_udp(server, std::move(asker)));
    auto first = co_await race(receive_answer(session.get(), server, query),
                               send_until_dropped(session.get(), server, encode(query)));
    if (auto* answer = std::get_if<0>(&first)) co_return std::move(*answer);
    co_return fail(std::get<1>(first));
}

Task<Result<Message>> PlainUpstream::exchange_tcp(Message query, Asker asker) {
    const auto stream = CO_TRY(co_await dialer_->dial_tcp(server_, std::move(asker)));
    co_return co_await exchange_over(stream.get(), std::move(query));
}

std::string PlainUpstream::name() const {
    return (transport_ == Network::Udp ? "udp://" : "tcp://") + server_.text();
}

}  // namespace torvale::dns
