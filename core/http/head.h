#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "async/task.h"
#include "base/error.h"
#include "http/headers.h"
#include "net/stream_reader.h"

namespace torvale::http {

struct RequestHead {
    std::string method;
    std::string target;         // as it was sent: a path, a URL or an authority
    uint8_t minor_version = 1;  // of HTTP/1
    Headers headers;
    size_t size = 0;  // as it was read, in bytes
};

struct ResponseHead {
    uint16_t status = 0;
    std::string reason;  // may be empty
    uint8_t minor_version = 1;
    Headers headers;
    size_t size = 0;
};

// Reads the head of the next message and leaves what follows it in the reader. A first line that no
// such message has fails at once, a head that is longer than `limit` as soon as that has arrived.
// When the stream ends before a head begins, the error is `UnexpectedEof` and the reader is empty.
Task<Result<RequestHead>> read_request_head(StreamReader* reader, size_t limit);
Task<Result<ResponseHead>> read_response_head(StreamReader* reader, size_t limit);

// Where the blank line ends that ends a head, looking for it from `from` on; 0 when it isn't there
// yet. For those who want such a head in their own way.
size_t find_head_end(std::string_view text, size_t from);

}  // namespace torvale::http
