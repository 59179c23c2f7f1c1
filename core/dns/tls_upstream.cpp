#include "dns/tls_upstream.h"

#include <utility>

#include "async/race.h"
#include "base/random.h"

namespace torvale::dns {
namespace {

constexpr size_t kMostIdle = 8;

}  // namespace

Task<Result<std::unique_ptr<Stream>>> TlsUpstream::connect(Asker asker) {
    auto socket = CO_TRY(co_await dialer_->dial_tcp(server_, std::move(asker)));
    auto secured = CO_TRY(co_await tls_->connect(std::move(socket), server_.host_text(), {}));
    co_return std::move(secured.stream);
}

Task<Result<Message>> TlsUpstream::ask_anew(const Message* query, Asker asker) {
    const uint64_t epoch = epoch_.number();
    auto stream = CO_TRY(co_await epoch_.within(connect(std::move(asker))));
    Message answer = CO_TRY(co_await exchange_over(stream.get(), *query));
    keep(std::move(stream), epoch);
    co_return answer;
}

void TlsUpstream::keep(std::unique_ptr<Stream> stream, uint64_t epoch) {
    if (!keeps_connections_ || epoch != epoch_.number()) return;
    if (idle_.size() == kMostIdle) idle_.erase(idle_.begin());
    idle_.push_back(std::move(stream));
}

Task<Result<Message>> TlsUpstream::exchange(Message query, Asker asker) {
    const uint16_t id = std::exchange(query.id, uint16_t(random_below(0x10000)));
    FirstAnswer<Message> first{fail(ErrorKind::Other), false};
    while (!first.answer && !first.is_new && !idle_.empty()) {
        const uint64_t epoch = epoch_.number();
        std::unique_ptr<Stream> kept = std::move(idle_.back());
        idle_.pop_back();
        const WhenLate late{asker.deadline, [&] { idle_.clear(); }};
        first = co_await ask_kept(epoch_.within(exchange_over(kept.get(), query)),
                                  ask_anew(&query, asker));
        if (!first.answer) continue;
        if (!first.is_new)
            keep(std::move(kept), epoch);
        else if (!idle_.empty())  // those that have waited for longer are hardly better
            idle_.erase(idle_.begin(), idle_.end() - 1);
    }
    if (!first.answer && !first.is_new) first.answer = co_await ask_anew(&query, std::move(asker));
    if (first.answer) first.answer->id = id;
    co_return std::move(first.answer);
}

std::string TlsUpstream::name() const {
    return "tls://" + server_.text();
}

void TlsUpstream::drop_connections() {
    epoch_.end();
    idle_.clear();
}

}  // namespace torvale::dns
