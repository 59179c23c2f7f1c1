#include "mux/smux.h"

#include <bit>
#include <cstring>
#include <utility>

namespace torvale {
namespace {

constexpr size_t kMostUnread = 4 * 1024 * 1024;
constexpr size_t kMostAccepted = 1024;

struct Head {
    uint8_t version = 1;
    uint8_t command;
    uint16_t size;
    uint32_t stream;
};
static_assert(sizeof(Head) == 8 && std::endian::native == std::endian::little, "as on the wire");

}  // namespace

SmuxSession::SmuxSession(std::unique_ptr<Stream> below, AcceptStream accept)
    : FramedSession({.head = sizeof(Head),
                     .longest_payload = 32 * 1024,
                     .first_stream = 3,
                     .ends_both_ways = true,
                     .window = {}},
                    std::move(below), std::move(accept)) {}

void SmuxSession::put_head(std::span<uint8_t> head, Command command, uint32_t stream, size_t size) {
    const Head fields{.command = uint8_t(command), .size = uint16_t(size), .stream = stream};
    std::memcpy(head.data(), &fields, sizeof fields);
}

Task<Result<>> SmuxSession::take_frame(StreamReader* reader) {
    Head head;
    std::memcpy(&head, reader->buffered().data(), sizeof head);
    reader->consume(sizeof head);
    const uint32_t id = head.stream;
    if (head.version != 1) co_return fail(ErrorKind::InvalidData, "smux: invalid protocol version");
    FramedStream* stream = find(id);
    switch (Command(head.command)) {
        case Command::Open:
            if (!accept_ || stream) break;
            if (streams() < kMostAccepted) {
                accept(id);
            } else {
                put_end(put_urgent(), id);
                wake_writer();
            }
            break;
        case Command::End:
            if (!stream) break;
            stream->takes_no_more_ = true;
            stream->writable_.wake_all();
            stream->peer_ended();
            break;
        case Command::Data:
            if (unread_ >= kMostUnread) {
                const Standstill::Wait wait(reading_);
                while (unread_ >= kMostUnread)
                    co_await read_some_.wait();
            }
            co_return co_await take_payload(reader, id, head.size);
        case Command::Nothing:
            break;
        case Command::Update:
            CO_TRY(co_await reader->need(8));
            reader->consume(8);
            break;
        default:
            co_return fail(ErrorKind::InvalidData, "smux: invalid command");
    }
    co_return Result<>{};
}

Task<Result<>> SmuxSession::watch() {
    co_await Token().wait();  // it has nothing to ask the peer by
    co_return Result<>{};
}

void SmuxSession::consumed(FramedStream&, size_t) {
    if (unread_ < kMostUnread) read_some_.wake_all();
}

void SmuxSession::left(FramedStream& stream) {
    if (!stream.has_sent_end_) put_end(put_urgent(), stream.id_);
    read_some_.wake_all();
}

}  // namespace torvale
