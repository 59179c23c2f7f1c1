#include "dns/stream_message.h"

#include "base/big_endian.h"

namespace torvale::dns {

Task<Result<std::vector<uint8_t>>> read_message(StreamReader* reader) {
    const Bytes length = CO_TRY(co_await reader->need(2));
    const size_t size = size_t{2} + big_endian<uint16_t>(length.first(2));
    const Bytes message = CO_TRY(co_await reader->need(size)).first(size).subspan(2);
    std::vector<uint8_t> copy(message.begin(), message.end());
    reader->consume(size);
    co_return copy;
}

Task<Result<>> write_message(Stream* stream, std::vector<uint8_t> message) {
    if (message.size() > UINT16_MAX)
        co_return fail(ErrorKind::InvalidInput, "dns message too large");
    uint8_t length[2];
    write_big_endian(message.size(), length);
    message.insert(message.begin(), std::begin(length), std::end(length));
    co_return co_await stream->write(message);
}

}  // namespace torvale::dns
