/*
 * Signs a user in through his browser. It opens a local port and then the service's start page,
 * whose URL carries that port and only the hash of a random verifier. Each request that reaches
 * the port goes through `read_callback`, and the first that brings a ticket or an error code ends
 * the wait; others get an empty answer and it goes on. The ticket is handed out together with the
 * verifier it belongs to.
 */
#include "account/browser_sign_in.h"

#include <fmt/format.h>
#include <sodium.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <map>
#include <optional>
#include <string_view>

#include "async/race.h"
#include "base/base64.h"
#include "base/percent.h"
#include "base/random.h"
#include "http_head/head.h"
#include "texts/account.h"
#include "web/local_pages.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kLimit = 5min;
constexpr std::string_view kLettersAndDigits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
constexpr std::string_view kCodes[] = {"GOOGLE_FAILED",           "GOOGLE_EMAIL_CONFLICT",
                                       "GOOGLE_EMAIL_UNVERIFIED", "EMAIL_DOMAIN_BLOCKED",
                                       "REGISTER_LIMIT",          "FORBIDDEN"};

std::string new_verifier() {
    return random_text(64, std::string(kLettersAndDigits) + "-._~");
}

// The 32 bytes of SHA-256 become 43 URL-safe characters without padding, so they go into the query
// unescaped.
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
    // Without a '?' this is the target's size: the path is then all of it, and the loop below
    // doesn't run.
    const size_t question = std::min(target.find('?'), target.size());
    if (request.method != "GET" || target.substr(0, question) != "/auth/google") return {};
    std::map<std::string, std::string, std::less<>> values;
    // `at` stands on the '?' or '&' before a pair. In "/auth/google?x=1&error=FORBIDDEN" it is 12
    // and `end` 16, which gives "x=1", then 16 and 32.
    for (size_t at = question; at < target.size();) {
        const size_t end = std::min(target.find('&', at + 1), target.size());
        const std::string_view pair = target.substr(at + 1, end - at - 1);
        const size_t equals = std::min(pair.find('='), pair.size());
        // A name without '=' gets an empty value; the `min` keeps `substr` from throwing there. Of
        // equal names the last one counts.
        values[percent_decode(pair.substr(0, equals))] =
            percent_decode(pair.substr(std::min(equals + 1, pair.size())));
        at = end;
    }
    const auto ticket = values.find("ticket"), error = values.find("error");
    // Both or neither is no answer, so the wait goes on.
    if ((ticket == values.end()) == (error == values.end())) return {};
    if (ticket != values.end()) {
        if (is_ticket(ticket->second)) return ticket->second;
        return {};
    }
    // An unknown code becomes GOOGLE_FAILED, so the refusal's code is one of `kCodes` whatever the
    // request says.
    const bool is_known = std::ranges::find(kCodes, error->second) != std::end(kCodes);
    return fail({ErrorKind::PermissionDenied,
                 std::make_shared<SignInRefusal>(is_known ? error->second : "GOOGLE_FAILED")});
}

LocalPages::Answer page(bool has_succeeded) {
    std::string text = fmt::format(
        R"(<!doctype html><html lang="{}"><meta charset="utf-8">)"
        R"(<meta name="viewport" content="width=device-width"><title>quillmont</title>)"
        R"(<body style="font-family:system-ui,sans-serif;max-width:32rem;margin:4rem auto;)"
        R"(padding:0 1rem;text-align:center"><p>{}</p></body></html>)",
        code_of(*language),
        has_succeeded ? texts::signed_in_by_browser() : texts::not_signed_in_by_browser());
    return {.status = "200 OK",
            .headers = "Content-Type: text/html; charset=utf-8\r\n",
            .body = std::move(text),
            .is_last = true};
}

}  // namespace

Task<Result<SignInTicket>> sign_in_by(BrowserSignIn browser) {
    auto pages = CO_TRY(LocalPages::open());
    std::string verifier = new_verifier();
    const std::string url =
        fmt::format("{}/api/v1/auth/google/start?challenge={}&return_to=loopback&port={}&locale={}",
                    browser.api, challenge_of(verifier), pages.port(), browser.language);
    if (!browser.open_browser(url)) co_return fail(ErrorKind::Cancelled, "there is no browser");
    std::optional<Result<std::string>> callback;
    // `callback` holds what the last request brought. Only a request that sets it gets a page with
    // `is_last`, which ends the serving, so the dereference below finds a value.
    CO_TRY(co_await timeout(kLimit, pages.serve([&](const http::RequestHead& request) {
        callback = read_callback(request);
        return callback ? page(callback->has_value()) : LocalPages::Answer{};
    })));
    co_return SignInTicket{CO_TRY(*std::move(callback)), std::move(verifier)};
}

}  // namespace torvale
