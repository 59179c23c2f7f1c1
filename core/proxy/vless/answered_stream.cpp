#include "proxy/vless/answered_stream.h"

namespace torvale {

Task<Result<Buffer>> VlessAnsweredStream::read_first() {
    if (!is_answered_) {
        const Bytes answer = CO_TRY(co_await reader_.need(2));
        if (answer[0] != 0) co_return fail(ErrorKind::InvalidData, "unexpected response version");
        const size_t size = 2 + answer[1];
        CO_TRY(co_await reader_.need(size));
        reader_.consume(size);
        is_answered_ = true;
    }
    if (reader_.buffered().empty()) co_return co_await below_->read();
    co_return reader_.take_rest();
}

}  // namespace torvale
