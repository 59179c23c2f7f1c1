#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "http/server.h"
#include "json/value.h"
#include "json/writer.h"

// The answers that all endpoints have in common.
namespace torvale::controller {

http::Reply json_reply(std::string json, uint16_t status = 200);

// For what may get long, as all nodes of a profile do: `write` runs away from the main loop.
Task<http::Reply> long_json_reply(std::move_only_function<void(json::Writer&)> write);

http::Reply error_reply(uint16_t status, std::string_view message);
http::Reply empty_reply(uint16_t status);

http::Reply method_not_allowed();
http::Reply not_found();     // something that the path names
http::Reply no_such_page();  // the path itself
http::Reply invalid_body();  // or query

// Nothing when the body is too long, too slow, broken or no JSON.
Task<std::optional<json::Value>> read_json(http::Request* request);

// Times as dashboards read them: RFC 3339 in UTC.
std::string time_text(int64_t millis_since_1970);
inline constexpr std::string_view kNoTime = "0001-01-01T00:00:00Z";

}  // namespace torvale::controller
