#include "proxy/shadowquic/contexts.h"

#include <algorithm>
#include <array>

#include "base/big_endian.h"
#include "net/stream_reader.h"

namespace torvale::shadowquic {
namespace {

constexpr size_t kMostWaitingBytes = 512 * 1024;

Task<Result<uint16_t>> read_number(StreamReader* reader) {
    const auto number = big_endian<uint16_t>(CO_TRY(co_await reader->need(2)).first(2));
    reader->consume(2);
    co_return number;
}

Task<Result<Buffer>> read_payload(StreamReader* reader) {
    const size_t size = CO_TRY(co_await read_number(reader));
    Buffer payload =
        Buffer::copy_of(CO_TRY(co_await reader->need(size)).first(size), Buffer::kDatagramHeadRoom);
    reader->consume(size);
    co_return payload;
}

}  // namespace

std::optional<uint16_t> Contexts::take() {
    if (taken_.size() > UINT16_MAX) return {};
    while (!taken_.insert(next_).second)
        ++next_;
    return next_++;
}

void Contexts::give_back(uint16_t context) {
    taken_.erase(context);
    if (const auto place = places_.find(context); place != places_.end()) {
        streams_.erase(place->second);
        places_.erase(place);
    }
}

Task<Result<std::shared_ptr<Stream>>> Contexts::stream_of(uint16_t context,
                                                          quic::Connection* connection) {
    if (const auto place = places_.find(context); place != places_.end()) {
        streams_.splice(streams_.end(), streams_, place->second);
        co_return place->second->stream;
    }
    // The peer takes a moment to admit another one, so some places are free already.
    if (connection->one_way_room() < streams_.size() / 8 + 1 && !streams_.empty()) {
        places_.erase(streams_.front().context);
        streams_.pop_front();
    }
    std::shared_ptr<Stream> stream = CO_TRY(co_await connection->open_one_way());
    std::array<uint8_t, 2> number;
    write_big_endian(context, number);
    CO_TRY(co_await stream->write(number));
    places_[context] = streams_.insert(streams_.end(), {context, stream});
    co_return stream;
}

void Contexts::arrive(uint16_t context, Buffer payload) {
    if (const auto found = announced_.find(context); found != announced_.end())
        return found->second.inbox->push({std::move(payload), found->second.peer});
    waiting_bytes_ += payload.capacity();
    waiting_.emplace_back(context, std::move(payload));
    while (waiting_bytes_ > kMostWaitingBytes) {
        waiting_bytes_ -= waiting_.front().second.capacity();
        waiting_.pop_front();
    }
}

void Contexts::announce(uint16_t context, std::shared_ptr<Inbox> inbox, Address peer) {
    if (is_closed_) return;
    const Announced& known =
        announced_.insert_or_assign(context, Announced{std::move(inbox), std::move(peer)})
            .first->second;
    for (auto& [number, payload] : waiting_) {
        if (number != context) continue;
        waiting_bytes_ -= payload.capacity();
        known.inbox->push({std::move(payload), known.peer});
    }
    std::erase_if(waiting_, [&](const auto& entry) { return entry.first == context; });
    changed_.wake_all();
}

void Contexts::close() {
    is_closed_ = true;
    for (const auto& [number, known] : announced_) {
        known.inbox->is_closed = true;
        known.inbox->arrived.wake_all();
    }
    announced_.clear();
    changed_.wake_all();
}

Task<bool> Contexts::wait_for(uint16_t context) {
    while (!is_closed_ && !announced_.contains(context))
        co_await changed_.wait();
    co_return !is_closed_;
}

Task<> Contexts::take_datagrams(std::shared_ptr<Contexts> self,
                                std::shared_ptr<quic::Connection> connection) {
    for (;;) {
        auto datagrams = co_await connection->receive_datagrams();
        if (!datagrams) co_return self->close();
        for (Buffer& datagram : *datagrams) {
            if (datagram.size() < 2) continue;
            const auto context = big_endian<uint16_t>(datagram.data().first(2));
            datagram.consume(2);
            self->arrive(context, std::move(datagram));
        }
        co_await Yield{};
    }
}

Task<> Contexts::take_stream(std::shared_ptr<Contexts> self, std::unique_ptr<Stream> stream) {
    StreamReader reader(*stream);
    const auto context = co_await read_number(&reader);
    if (!context || !co_await self->wait_for(*context)) co_return;
    for (;;) {
        auto payload = co_await read_payload(&reader);
        if (!payload) co_return;
        self->arrive(*context, std::move(*payload));
    }
}

}  // namespace torvale::shadowquic
