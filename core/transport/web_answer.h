#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "async/task.h"
#include "http/http2_server.h"
#include "http/server.h"

namespace torvale {

// What a listener says to whoever isn't its client: a line of text, as a usual web server says it.
// The headers given come first.
http::Reply web_answer(uint16_t status, std::string_view text, http::Headers headers = {});

// Of now, as every answer has it; unless there is one.
void add_date(http::Headers& headers);

// The whole answer to a request over HTTP/2.
Task<> send_answer(std::unique_ptr<http::Http2Exchange> exchange, http::Reply reply);

}  // namespace torvale
