#pragma once

#include "async/task.h"
#include "base/error.h"
#include "http_head/head.h"
#include "net/stream_reader.h"

namespace torvale::http {

// Reads the head of the next message and leaves what follows it in the reader. A first line that no
// such message has fails at once, a head that is longer than `limit` as soon as that has arrived.
// When the stream ends before a head begins, the error is `UnexpectedEof` and the reader is empty.
Task<Result<RequestHead>> read_request_head(StreamReader* reader, size_t limit);
Task<Result<ResponseHead>> read_response_head(StreamReader* reader, size_t limit);

// The same for a head that stays in the reader.
Task<Result<RequestHead>> peek_request_head(StreamReader* reader, size_t limit);

// The same for the answer itself, behind those heads that only say that it will come.
Task<Result<ResponseHead>> read_answer_head(StreamReader* reader);

}  // namespace torvale::http
