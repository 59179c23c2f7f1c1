#include "dns/upstream.h"

#include <utility>

#include "net/stream_reader.h"

namespace torvale::dns {

bool is_answer_to(const Message& query, const Message& answer) {
    if (!answer.is_response) return false;
    if (answer.questions.empty()) {
        using enum Code;
        return answer.code == FormatError || answer.code == ServerFailure ||
               answer.code == NotImplemented || answer.code == Refused;
    }
    return query.questions.size() == 1 && query.questions == answer.questions;
}

Task<Result<Message>> exchange_over(Stream* stream, Message query) {
    const std::vector<uint8_t> encoded = encode(query);
    if (encoded.size() > UINT16_MAX) co_return fail(ErrorKind::InvalidInput, "dns query too large");
    std::vector<uint8_t> frame{uint8_t(encoded.size() >> 8), uint8_t(encoded.size())};
    frame.insert(frame.end(), encoded.begin(), encoded.end());
    CO_TRY(co_await stream->write(frame));

    StreamReader reader(*stream);
    for (;;) {
        const Bytes length = CO_TRY(co_await reader.need(2));
        const size_t size = size_t{2} + (length[0] << 8 | length[1]);
        const Bytes whole = CO_TRY(co_await reader.need(size));
        Message answer = CO_TRY(decode(whole.first(size).subspan(2)));
        reader.consume(size);
        if (answer.id == query.id && is_answer_to(query, answer)) co_return answer;
    }
}

}  // namespace torvale::dns
