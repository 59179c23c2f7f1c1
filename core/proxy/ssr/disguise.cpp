#include "proxy/ssr/disguise.h"

#include <algorithm>
#include <utility>

#include "base/hex.h"
#include "base/random.h"
#include "base/text.h"
#include "http_head/head.h"
#include "proxy/ssr/parts.h"
#include "proxy/ssr/ticket_handshake.h"
#include "transport/http_disguise.h"
#include "transport/request_headers.h"

namespace torvale::ssr {
namespace {

constexpr std::string_view kBrowsers[] = {
    "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/65.0.3325.162 Safari/537.36",
    "Mozilla/5.0 (Windows NT 6.1; WOW64) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/45.0.2454.85 Safari/537.36",
    "Mozilla/5.0 (Linux; Android 7.0; Moto C Build/NRD90M.059) AppleWebKit/537.36 (KHTML, like "
    "Gecko) Chrome/69.0.3497.100 Mobile Safari/537.36",
    "Mozilla/5.0 (Windows NT 6.3; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/62.0.3202.94 Safari/537.36",
    "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_13_6) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/69.0.3497.100 Safari/537.36",
    "Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/70.0.3538.102 Safari/537.36"};

http::Headers browser_headers(bool is_post) {
    http::Headers headers;
    headers.add("User-Agent", kBrowsers[random_below(std::size(kBrowsers))]);
    headers.add("Accept", "text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8");
    headers.add("Accept-Language", "en-US,en;q=0.8");
    headers.add("Accept-Encoding", "gzip, deflate");
    if (is_post)
        headers.add(
            "Content-Type",
            "multipart/form-data; boundary=" +
                random_text(32, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789"));
    headers.add("DNT", "1");
    headers.add("Connection", "keep-alive");
    return headers;
}

// The path is made of the first bytes.
Result<std::string> write_request(const DisguiseSettings& settings, Bytes& data) {
    size_t size = settings.nonce_size + 30;
    if (data.size() <= size + 64)
        size = data.size();
    else
        size += random_below(65);
    const bool is_post = settings.kind == DisguiseKind::HttpPost;
    std::string target = "/";
    for (const uint8_t byte : data.first(size))
        target += "%" + to_hex({&byte, 1});
    data = data.subspan(size);
    std::string host = pick_host(settings.hosts);
    if (settings.port != 80) host += ":" + std::to_string(settings.port);
    return TRY(http::write_request(
               is_post ? "POST" : "GET", target, host,
               settings.headers.size() ? settings.headers : browser_headers(is_post))) +
           "\r\n";
}

// Whatever it says.
Task<Result<>> skip_answer(StreamReader* reader) {
    constexpr std::string_view kEnd = "\r\n\r\n";
    constexpr size_t kLongest = 32 * 1024;
    for (;;) {
        const size_t end = as_text(reader->buffered()).find(kEnd);
        if (end != std::string_view::npos) {
            reader->consume(end + kEnd.size());
            co_return Result<>{};
        }
        if (reader->buffered().size() > kLongest)
            co_return fail(ErrorKind::InvalidData, "http obfs header too long");
        CO_TRY(co_await reader->more());
    }
}

// Nothing tells where the server's noise ends, but it says no more until it hears something.
Task<Result<std::unique_ptr<Stream>>> exchange_noise(std::unique_ptr<Stream> stream) {
    std::vector<uint8_t> noise;
    add_random(noise, 4 + random_below(96));
    add_number(noise, ~crc_of(noise), 4);
    CO_TRY(co_await stream->write(noise));
    if (CO_TRY(co_await stream->read()).empty()) co_return fail(ErrorKind::UnexpectedEof);
    co_return stream;
}

}  // namespace

void read_disguise_text(std::string_view text, DisguiseSettings& settings) {
    const auto parts = split_once(text, "#");
    settings.hosts = clean_field_value(parts ? parts->first : text);
    if (!parts) return;
    std::string lines(parts->second);
    for (size_t at = 0; (at = lines.find("\\n", at)) != lines.npos;)
        lines.replace(at, 2, "\n");
    for (const std::string_view line : Split(lines, '\n'))
        if (const auto field = split_once(line, ":"); field && http::is_token(field->first))
            settings.headers.add(field->first, clean_field_value(field->second));
}

Task<Result<std::unique_ptr<Stream>>> disguise(std::unique_ptr<Stream> stream,
                                               std::shared_ptr<const DisguiseSettings> settings) {
    switch (settings->kind) {
        case DisguiseKind::Plain:
            break;
        case DisguiseKind::HttpGet:
        case DisguiseKind::HttpPost:
            co_return std::make_unique<HttpDisguise>(
                std::move(stream),
                [settings](Bytes& data) { return write_request(*settings, data); }, skip_answer);
        case DisguiseKind::RandomHead:
            co_return co_await exchange_noise(std::move(stream));
        case DisguiseKind::TlsTicket:
            co_return co_await shake_hands_with_ticket(std::move(stream), std::move(settings));
    }
    co_return stream;
}

}  // namespace torvale::ssr
