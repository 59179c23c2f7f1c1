#include "account/browser_sign_in.h"

#include <fmt/format.h>
#include <sodium.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string_view>

#include "async/fd_io.h"
#include "async/race.h"
#include "async/task_set.h"
#include "base/base64.h"
#include "base/percent.h"
#include "base/random.h"
#include "http_head/head.h"
#include "platform/local_socket.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kLimit = 5min;
constexpr auto kRequestLimit = 10s;
constexpr size_t kMostRequest = 16 << 10;
constexpr std::string_view kLettersAndDigits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
constexpr std::string_view kCodes[] = {"GOOGLE_FAILED",           "GOOGLE_EMAIL_CONFLICT",
                                       "GOOGLE_EMAIL_UNVERIFIED", "EMAIL_DOMAIN_BLOCKED",
                                       "REGISTER_LIMIT",          "FORBIDDEN"};

std::string new_verifier() {
    return random_text(64, std::string(kLettersAndDigits) + "-._~");
}

std::string challenge_of(std::string_view verifier) {
    std::array<uint8_t, crypto_hash_sha256_BYTES> digest;
    crypto_hash_sha256(digest.data(), as_bytes(verifier).data(), verifier.size());
    return to_base64(digest, Base64::UrlSafe);
}

bool is_ticket(std::string_view text) {
    const std::string characters = std::string(kLettersAndDigits) + "._~-";
    return text.size() >= 16 && text.size() <= 128 &&
           text.find_first_not_of(characters) == text.npos;
}

// The ticket or the refusal that a request brings; nothing: it's about something else.
std::optional<Result<std::string>> read_callback(const http::RequestHead& request) {
    const std::string_view target = request.target;
    const size_t question = std::min(target.find('?'), target.size());
    if (request.method != "GET" || target.substr(0, question) != "/auth/google") return {};
    std::map<std::string, std::string, std::less<>> values;
    for (size_t at = question; at < target.size();) {
        const size_t end = std::min(target.find('&', at + 1), target.size());
        const std::string_view pair = target.substr(at + 1, end - at - 1);
        const size_t equals = std::min(pair.find('='), pair.size());
        values[percent_decode(pair.substr(0, equals))] =
            percent_decode(pair.substr(std::min(equals + 1, pair.size())));
        at = end;
    }
    const auto ticket = values.find("ticket"), error = values.find("error");
    if ((ticket == values.end()) == (error == values.end())) return {};
    if (ticket != values.end()) {
        if (is_ticket(ticket->second)) return ticket->second;
        return {};
    }
    const bool is_known = std::ranges::find(kCodes, error->second) != std::end(kCodes);
    return fail({ErrorKind::PermissionDenied,
                 std::make_shared<SignInRefusal>(is_known ? error->second : "GOOGLE_FAILED")});
}

std::string page(bool has_succeeded) {
    return fmt::format(
        R"(<!doctype html><html lang="zh"><meta charset="utf-8">)"
        R"(<meta name="viewport" content="width=device-width"><title>quillmont</title>)"
        R"(<body style="font-family:system-ui,sans-serif;max-width:32rem;margin:4rem auto;)"
        R"(padding:0 1rem;text-align:center"><p>{}</p></body></html>)",
        has_succeeded ? "登录完成，请回到 quillmont。" : "登录没有完成，请回到 quillmont 重试。");
}

// What one of the browser's connections ends with.
struct Visit {
    std::unique_ptr<Fd> browser;                  // it has just come
    std::optional<Result<std::string>> callback;  // it has been here
};

Task<Visit> next_visitor(Fd* listener) {
    auto browser = co_await accept_client(listener);
    if (!browser) co_return Visit{{}, fail(std::move(browser).error())};
    co_return Visit{*std::move(browser), {}};
}

Task<Result<http::RequestHead>> read_request(Fd* browser) {
    std::string text;
    while (http::find_head_end(text, 0) == 0) {
        std::array<uint8_t, 4096> room;
        const size_t size = CO_TRY(co_await read_some(browser, room));
        if (size == 0 || text.size() > kMostRequest) co_return fail(ErrorKind::InvalidData);
        text.append(room.begin(), room.begin() + size);
    }
    co_return http::parse_head<http::RequestHead>(text.substr(0, http::find_head_end(text, 0)));
}

Task<Visit> answer(std::unique_ptr<Fd> browser) {
    const auto request = co_await timeout(kRequestLimit, read_request(browser.get()));
    if (!request) co_return Visit{};
    auto callback = read_callback(*request);
    std::string reply = "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\nConnection: close\r\n\r\n";
    if (callback) {
        const std::string text = page(callback->has_value());
        reply = fmt::format(
            "HTTP/1.1 200 OK\r\nContent-Type: text/html; charset=utf-8\r\nContent-Length: {}\r\n"
            "Cache-Control: no-store\r\nReferrer-Policy: no-referrer\r\nConnection: "
            "close\r\n\r\n{}",
            text.size(), text);
    }
    (void)co_await timeout(kRequestLimit, send_all(browser.get(), as_bytes(reply)));
    co_return Visit{{}, std::move(callback)};
}

Task<Result<std::string>> await_callback(Fd* listener) {
    TaskSet<Visit> visits;
    visits.start(next_visitor(listener));
    for (;;) {
        Visit visit = (co_await visits.next()).second;
        if (visit.callback) co_return *std::move(visit.callback);
        if (!visit.browser) continue;
        visits.start(answer(std::move(visit.browser)));
        visits.start(next_visitor(listener));
    }
}

}  // namespace

Task<Result<SignInTicket>> sign_in_by(BrowserSignIn browser) {
    auto [socket, port] = CO_TRY(LoopbackListener::open());
    Fd listener(socket.release());

    std::string verifier = new_verifier();
    const std::string url =
        fmt::format("{}/api/v1/auth/google/start?challenge={}&return_to=loopback&port={}&locale={}",
                    browser.api, challenge_of(verifier), port, browser.language);
    if (!browser.open_browser(url)) co_return fail(ErrorKind::Cancelled, "there is no browser");
    std::string ticket = CO_TRY(co_await timeout(kLimit, await_callback(&listener)));
    co_return SignInTicket{std::move(ticket), std::move(verifier)};
}

}  // namespace torvale
