#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "async/task.h"
#include "base/error.h"
#include "dns/message.h"
#include "http/url.h"
#include "net/buffer.h"

// A question and its answer as HTTP carries them, whichever version it is.
namespace torvale::dns {

std::string https_path(const http::Url& server, const Message& query);

Result<> check_https_status(std::string_view status, const std::string& server);
Task<Result<std::vector<uint8_t>>> read_https_body(std::function<Task<Result<Buffer>>()> read,
                                                   std::string_view too_long);
Result<Message> read_https_answer(const Message& query, Bytes body);

}  // namespace torvale::dns
