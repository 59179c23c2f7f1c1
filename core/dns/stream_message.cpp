#include "dns/stream_message.h"

namespace torvale::dns {

Task<Result<std::vector<uint8_t>>> read_message(StreamReader* reader) {
    const Bytes length = CO_TRY(co_await reader->need(2));
    const size_t size = size_t{2} + (length[0] << 8 | length[1]);
    const Bytes message = CO_TRY(co_await reader->need(size)).first(size).subspan(2);
    std::vector<uint8_t> copy(message.begin(), message.end());
    reader->consume(size);
    co_return copy;
}

Task<Result<>> write_message(Stream* stream, std::vector<uint8_t> message) {
    if (message.size() > UINT16_MAX)
        co_return fail(ErrorKind::InvalidInput, "dns message too large");
    const uint8_t length[] = {uint8_t(message.size() >> 8), uint8_t(message.size())};
    message.insert(message.begin(), std::begin(length), std::end(length));
    co_return co_await stream->write(message);
}

}  // namespace torvale::dns
