#include "dns/upstream.h"

#include "dns/stream_message.h"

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
    CO_TRY(co_await write_message(stream, encode(query)));
    StreamReader reader(*stream);
    for (;;) {
        Message answer = CO_TRY(decode(CO_TRY(co_await read_message(&reader))));
        if (answer.id == query.id && is_answer_to(query, answer)) co_return answer;
    }
}

}  // namespace torvale::dns
