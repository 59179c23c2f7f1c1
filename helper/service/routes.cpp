#include "service/routes.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <expected>
#include <optional>
#include <string_view>

#include "async/runtime.h"
#include "base/hex.h"
#include "base/number.h"
#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "ipc/helper.h"
#include "json/json.h"
#include "platform/owned_fd.h"

namespace torvale {
namespace {

using http::Answer;

constexpr size_t kMostBody = 4096;
constexpr const char* kText = "text/plain; charset=utf-8";

template <class Record>
Answer json_answer(uint16_t status, const Record& record) {
    return {.status = status, .type = "application/json", .body = json::write(record)};
}

Answer refusal(uint16_t status, std::string code, std::string message) {
    return json_answer(status, ipc::HelperFailure{std::move(code), std::move(message), {}});
}

Answer invalid_request(uint16_t status, std::string message) {
    return refusal(status, "invalidRequest", std::move(message));
}

// An authority, as in a URL, whose host is this machine.
bool is_local(std::string_view host) {
    if (const size_t at = host.rfind('@'); at != host.npos) {
        constexpr std::string_view kOfUsers = "-._~!$&'()*+,;=:%";
        if (!std::ranges::all_of(host.substr(0, at), [&](char c) {
                return hex_digit(c) >= 0 || (to_lower(c) >= 'g' && to_lower(c) <= 'z') ||
                       kOfUsers.contains(c);
            }))
            return false;
        host.remove_prefix(at + 1);
    }
    const auto [name, port] = split_once(host, ":").value_or(std::pair(host, ""));
    return port.find_first_not_of("0123456789") == port.npos &&
           is_one_of(to_lower(name), {"127.0.0.1", "localhost", "quillmonthelperservice"});
}

bool comes_from_a_browser(const http::Headers& headers) {
    size_t hosts = 0;
    for (const auto& [name, value] : headers) {
        if (equal_ignoring_case(name, "origin")) return true;
        if (equal_ignoring_case(name, "host") && (++hosts > 1 || !is_local(value))) return true;
    }
    return false;
}

// Without its query. The target may also be a whole URL.
std::string_view path_of(std::string_view target) {
    target = target.substr(0, target.find('?'));
    if (const auto url = split_once(target, "://"); url && !target.starts_with('/')) {
        const size_t path = url->second.find('/');
        return path == target.npos ? "/" : url->second.substr(path);
    }
    return target;
}

std::optional<std::string> read_ping_query(std::string_view query) {
    constexpr std::string_view kName = "coreSha256=";
    if (!query.starts_with(kName) || query.contains('&')) return {};
    std::string value(query.substr(kName.size()));
    std::ranges::replace(value, '+', ' ');
    auto decoded = percent_decode_strict(value);
    if (decoded && !is_utf8(*decoded)) return {};
    return decoded;
}

bool is_json(const http::Headers& headers) {
    size_t types = 0;
    for (const auto& [name, value] : headers)
        if (equal_ignoring_case(name, "content-type") &&
            (++types > 1 || !is_ascii(value) ||
             !equal_ignoring_case(trim(value.substr(0, value.find(';'))), "application/json")))
            return false;
    return true;
}

template <class Record>
Task<std::expected<Record, Answer>> read_record(http::Request* request) {
    const auto refuse = [](uint16_t status, const char* message) {
        return std::unexpected(invalid_request(status, message));
    };
    const auto length = request->head.headers.find("content-length");
    if (!length) co_return refuse(411, "request body length is required");
    const auto size = parse_number<uint64_t>(*length);
    if (!size) co_return refuse(400, "invalid request header");
    if (*size > kMostBody) {
        auto answer = refuse(413, "request body exceeds 4096 bytes");
        answer.error().hangs_up = true;
        co_return answer;
    }
    if (!is_json(request->head.headers))
        co_return refuse(415, "request body must use application/json");
    const auto body = co_await request->read_body(kMostBody);
    auto record = body ? json::read<Record>(*body) : fail(body.error());
    if (!record) co_return refuse(400, "invalid JSON request body");
    co_return *std::move(record);
}

}  // namespace

Task<Answer> Routes::answer(http::Request* request) {
    const http::RequestHead& head = request->head;
    if (comes_from_a_browser(head.headers)) {
        Answer answer = invalid_request(403, "browser origins and non-local hosts are not allowed");
        answer.hangs_up = true;
        co_return answer;
    }
    const std::string_view path = path_of(head.target);
    const bool is_post = is_one_of(path, {"/start", "/stop"});
    if (!is_post && !is_one_of(path, {"/ping", "/logs"}))
        co_return refusal(404, "notFound", "Helper endpoint not found");
    if (head.method != (is_post ? "POST" : "GET"))
        co_return invalid_request(405, "Helper endpoint does not accept this method");

    if (path == "/start") co_return co_await start(request);
    if (path == "/stop") co_return co_await stop(request);
    if (path == "/logs")
        co_return Answer{
            .type = kText, .body = log_.text(), .headers = {{"cache-control", "no-store"}}};
    Answer answer = co_await ping(&head);
    answer.headers.emplace_back(ipc::kHelperVersionHeader, ipc::kHelperVersion);
    co_return answer;
}

Task<Answer> Routes::ping(const http::RequestHead* head) {
    const auto query = split_once(head->target, "?");
    const auto digest = query ? read_ping_query(query->second) : std::nullopt;
    if (!digest) co_return invalid_request(400, "invalid ping query");
    if (*digest != core_.digest) {
        log_.add("Helper ping rejected a Core SHA256 mismatch");
        co_return refusal(409, "coreSha256Mismatch", "Core SHA256 mismatch");
    }
    const int code = co_await run_blocking([path = core_.path] {
        return OwnedFd(open(path.c_str(), O_RDONLY | O_CLOEXEC)) ? 0 : errno;
    });
    if (code == 0) co_return Answer{.type = kText, .body = own_path_};
    const std::string reason = Error::from_errno(code).text();
    log_.add("Helper ping failed: " + reason);
    co_return Answer{.status = 409, .type = kText, .body = reason};
}

Task<Answer> Routes::start(http::Request* request) {
    auto wanted = co_await read_record<ipc::HelperStart>(request);
    if (!wanted) co_return wanted.error();
    const auto started = co_await slot_.start(*std::move(wanted));
    if (!started) co_return json_answer(started.error().status, started.error().failure);
    co_return json_answer(200, *started);
}

Task<Answer> Routes::stop(http::Request* request) {
    auto wanted = co_await read_record<ipc::HelperStop>(request);
    if (!wanted) co_return wanted.error();
    const auto stopped = co_await slot_.stop(*std::move(wanted));
    if (!stopped) co_return json_answer(stopped.error().status, stopped.error().failure);
    co_return json_answer(stopped->reason == "sessionMismatch" ? 409 : 200, *stopped);
}

}  // namespace torvale
