#include "http/head.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/text.h"

namespace torvale::http {
namespace {

template <class Head>
Task<Result<Head>> peek(StreamReader* reader, size_t limit) {
    size_t searched = 0;
    bool has_line = false;
    for (;;) {
        std::string_view text = as_text(reader->buffered());
        if (!searched) {
            // Some peers end a body with one line end too many.
            const size_t blank = std::min(text.find_first_not_of("\r\n"), text.size());
            reader->consume(blank);
            text.remove_prefix(blank);
        }
        text = text.substr(0, limit);
        if (const size_t end = find_head_end(text, searched))
            co_return parse_head<Head>(text.substr(0, end));
        if (!has_line) {
            has_line = text.find('\n', searched) != text.npos;
            if ((has_line || !searched) && !can_begin_head<Head>(text))
                co_return fail(ErrorKind::InvalidData, fmt::format("malformed {}", Head::kName));
        }
        if (text.size() >= limit)
            co_return fail(ErrorKind::InvalidData, fmt::format("{} too large", Head::kName));
        searched = text.size() - std::min(text.size(), size_t{2});
        CO_TRY(co_await reader->more());
    }
}

template <class Head>
Task<Result<Head>> read(StreamReader* reader, size_t limit) {
    Head head = CO_TRY(co_await peek<Head>(reader, limit));
    reader->consume(head.size);
    co_return head;
}

}  // namespace

Task<Result<RequestHead>> read_request_head(StreamReader* reader, size_t limit) {
    return read<RequestHead>(reader, limit);
}

Task<Result<ResponseHead>> read_response_head(StreamReader* reader, size_t limit) {
    return read<ResponseHead>(reader, limit);
}

Task<Result<RequestHead>> peek_request_head(StreamReader* reader, size_t limit) {
    return peek<RequestHead>(reader, limit);
}

Task<Result<ResponseHead>> read_answer_head(StreamReader* reader) {
    constexpr size_t kLongestHead = 256 * 1024;
    constexpr int kMostInterim = 16;
    for (int i = 0; i < kMostInterim; ++i) {
        ResponseHead head = CO_TRY(co_await read_response_head(reader, kLongestHead));
        if (head.status >= 200 || head.status == 101) co_return head;
    }
    co_return fail(ErrorKind::InvalidData, "the server never answers");
}

}  // namespace torvale::http
