#include "proxy/hysteria2/site.h"

#include <utility>

#include "http/date.h"

namespace torvale::hysteria2 {
namespace {

class EmptySite final : public WebSite {
  public:
    Task<> answer(const http::Headers* request, http::Http3Stream* stream,
                  std::shared_ptr<const ServerContext>) const override {
        (void)co_await write_answer(stream, refusal(404, "404 page not found"),
                                    request->find(":method") == "HEAD");  // he may be gone
    }
};

}  // namespace

void add_date(http::Headers& headers) {
    if (headers.has("date")) return;
    const auto now = std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now());
    headers.add("date", http::write_date(now));
}

PageAnswer refusal(uint16_t status, std::string message) {
    PageAnswer answer{.status = status, .body = std::move(message) + "\n"};
    answer.headers.add("content-type", "text/plain; charset=utf-8");
    answer.headers.add("x-content-type-options", "nosniff");
    return answer;
}

Task<Result<>> write_answer(http::Http3Stream* stream, PageAnswer answer, bool without_body) {
    constexpr size_t kLongestAnnounced = 4096;
    const bool announces = answer.status != 304 && !answer.headers.has("content-length") &&
                           (without_body || answer.body.size() < kLongestAnnounced);
    http::Headers head;
    head.add(":status", std::to_string(answer.status));
    for (const auto& [name, value] : answer.headers)
        head.add(name, value);
    if (announces) head.add("content-length", std::to_string(answer.body.size()));
    add_date(head);
    CO_TRY(co_await stream->send_fields(std::move(head)));
    if (!without_body) CO_TRY(co_await stream->write(as_bytes(answer.body)));
    co_return co_await stream->shutdown();
}

std::shared_ptr<const WebSite> make_empty_site() {
    return std::make_shared<EmptySite>();
}

}  // namespace torvale::hysteria2
