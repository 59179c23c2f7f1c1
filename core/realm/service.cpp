#include "realm/service.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>
#include <vector>

#include "async/race.h"
#include "base/hex.h"
#include "base/host_port.h"
#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "crypto/secret.h"
#include "http/date.h"
#include "json/reader.h"

namespace torvale::realm {
namespace {

using namespace std::chrono_literals;

constexpr auto kHeadLimit = 10s;
constexpr auto kBodyLimit = 10s;
constexpr auto kServerLimit = 10s;  // for its answer to a client
constexpr size_t kLongestBody = 4096;

// What a request brings, as far as it has that.
struct Content {
    std::optional<Directory::Texts> addresses;
    std::string nonce;
    std::string obfs;
};

template <class T>
void read_unless_null(json::Reader& reader, T& value) {
    value = {};
    if (!reader.take_null()) json::read_json(reader, value);
}

// Only who asks for a meeting has a secret to say.
Result<Content> read_content(std::string_view json, bool has_secret) {
    Content content;
    json::Reader reader(json);
    if (!reader.take_null()) {
        reader.begin_object();
        while (const auto key = reader.next_key()) {
            if (*key == "addresses")
                read_unless_null(reader, content.addresses);
            else if (has_secret && *key == "nonce")
                read_unless_null(reader, content.nonce);
            else if (has_secret && *key == "obfs")
                read_unless_null(reader, content.obfs);
            else
                reader.skip();
        }
    }
    if (!reader.finish()) return refuse(kInvalidJson);
    return content;
}

Task<Result<std::string>> read_body(http::Request* request) {
    std::string body;
    const auto until = Clock::now() + kBodyLimit;
    for (;;) {
        const auto piece = co_await timeout(until - Clock::now(), request->body.read());
        if (piece && piece->empty()) co_return body;
        if (!piece || body.size() + piece->size() > kLongestBody) co_return refuse(kInvalidJson);
        body += as_text(piece->data());
    }
}

Result<> check_addresses(const Directory::Texts& addresses) {
    if (addresses.empty()) return refuse_request("at least one address required");
    if (addresses.size() > kMostAddresses)
        return refuse_request(fmt::format("too many addresses (max {})", kMostAddresses));
    for (const std::string& address : addresses)
        if (!parse_socket_address(address)) return refuse_request("invalid address: " + address);
    return {};
}

Result<> check_hex(std::string_view name, std::string_view text, size_t length) {
    if (text.size() != length)
        return refuse_request(fmt::format("{} must be {} hex characters", name, length));
    if (!std::ranges::all_of(text, [](char c) { return hex_digit(c) >= 0; }))
        return refuse_request(fmt::format("{} must be valid hex", name));
    return {};
}

std::string_view bearer_of(const http::Headers& headers) {
    constexpr std::string_view kScheme = "Bearer ";
    const std::string_view value = headers.find("Authorization").value_or("");
    return value.starts_with(kScheme) ? value.substr(kScheme.size()) : std::string_view();
}

http::Reply json_reply(uint16_t status, std::string json) {
    http::Reply reply{.status = status, .body = std::move(json) + "\n"};
    reply.headers.add("Content-Type", "application/json");
    return reply;
}

struct ErrorBody {
    std::string error;
    std::string message;

    void describe(json::Record& record) {
        record("error", error);
        record("message", message);
    }
};

struct SessionBody {
    std::string session_id;
    uint64_t ttl = kLifeOfRealm;

    void describe(json::Record& record) {
        record("session_id", session_id);
        record("ttl", ttl);
    }
};

class EventSource final : public http::PieceSource {
  public:
    explicit EventSource(std::shared_ptr<Directory::Events> events) : events_(std::move(events)) {}

    Task<std::optional<std::string>> next() override {
        const auto event = co_await events_->receive();
        if (!event) co_return std::nullopt;
        co_return write_event(*event);
    }

  private:
    const std::shared_ptr<Directory::Events> events_;
};

http::Reply stream_events(const http::RequestHead& request,
                          std::shared_ptr<Directory::Events> events) {
    http::Reply reply;
    reply.headers.add("Content-Type", "text/event-stream");
    reply.headers.add("Cache-Control", "no-cache");
    if (request.minor_version > 0 && !request.headers.has_token("Connection", "close"))
        reply.headers.add("Connection", "keep-alive");
    reply.content = std::make_unique<EventSource>(std::move(events));
    return reply;
}

// What is asked for, as path and method say.
enum class Action : uint8_t { Enter, Leave, Renew, HearEvents, Meet, AnswerClient };

Result<Action> action_of(const std::vector<std::string_view>& path, std::string_view method) {
    struct Route {
        size_t length;
        std::string_view word;  // the third segment
        std::string_view method;
        Action action;
    };
    constexpr Route kRoutes[] = {
        {2, "", "POST", Action::Enter},          {2, "", "DELETE", Action::Leave},
        {3, "heartbeat", "POST", Action::Renew}, {3, "events", "GET", Action::HearEvents},
        {3, "connect", "POST", Action::Meet},    {4, "connects", "POST", Action::AnswerClient}};
    bool is_known = false;
    for (const Route& route : kRoutes) {
        if (path[0] != "v1" || path.size() != route.length) continue;
        if (path.size() > 2 && path[2] != route.word) continue;
        if (method == route.method) return route.action;
        is_known = true;
    }
    return refuse(is_known ? kMethodNotAllowed : kUnknownPath);
}

Task<> wait_for(std::shared_ptr<Directory::Wait> wait) {
    while (!wait->answer && !wait->is_over)
        co_await wait->changed.wait();
}

}  // namespace

Service::Service(ServiceOptions options, Pattern names)
    : options_(std::move(options)),
      names_(std::move(names)),
      directory_({options_.max_realms, options_.max_realms_per_ip}) {}

Task<> Service::serve(std::shared_ptr<Service> self, std::unique_ptr<Stream> stream,
                      IpAddress client, TaskScope scope) {
    const auto handler = [self, client, scope](http::Request* request) {
        return self->reply_to(request, client, scope);
    };
    (void)co_await race(
        http::serve_connection(std::move(stream), handler, {.head_time = kHeadLimit}),
        self->closed_.wait());
}

void Service::close() {
    closed_.cancel();
    directory_.clear();
}

Task<http::Reply> Service::reply_to(http::Request* request, IpAddress client, TaskScope scope) {
    auto answered = co_await answer(request, client, std::move(scope));
    const auto* refusal = answered ? nullptr : answered.error().find<Refusal>();
    assert(answered || refusal);
    http::Reply reply =
        answered
            ? std::move(*answered)
            : json_reply(refusal->status, json::write(ErrorBody{refusal->code, refusal->message}));
    reply.headers.add("Date", http::date_now());
    co_return reply;
}

Task<Result<http::Reply>> Service::answer(http::Request* request, IpAddress client,
                                          TaskScope scope) {
    const http::RequestHead& head = request->head;
    std::string_view target = std::string_view(head.target).substr(0, head.target.find('?'));
    target.remove_prefix(std::min(target.find_first_not_of('/'), target.size()));
    const auto pieces = Split(target, '/');
    std::vector<std::string_view> path;
    for (const std::string_view piece : pieces)
        path.push_back(piece);

    const Action action = CO_TRY(action_of(path, head.method));
    const std::string realm = CO_TRY(read_name(path[1]));
    const std::string nonce = action == Action::AnswerClient ? percent_decode(path[3]) : "";
    if (action == Action::AnswerClient) CO_TRY(check_hex("nonce", nonce, 32));
    const std::string_view token = bearer_of(head.headers);
    if (action == Action::Enter || action == Action::Meet) {
        if (!is_member(token)) co_return refuse(kInvalidRealmToken);
    } else {
        CO_TRY(directory_.check(realm, token, Clock::now()));
    }
    if (action == Action::Leave) {
        CO_TRY(directory_.leave(realm, token, Clock::now()));
        co_return http::Reply{.status = 204};
    }
    if (action == Action::HearEvents)
        co_return stream_events(head, CO_TRY(directory_.events(realm, token, Clock::now())));

    const std::string body = CO_TRY(co_await read_body(request));
    Content content;
    if (!body.empty() || action != Action::Renew)
        content = CO_TRY(read_content(body, action == Action::Meet));
    if (content.addresses || action != Action::Renew)
        CO_TRY(check_addresses(content.addresses.value_or(Directory::Texts())));
    const auto now = Clock::now();
    switch (action) {
        case Action::Enter: {
            SessionBody session{CO_TRY(directory_.enter(realm, std::move(*content.addresses),
                                                        ip_of(head.headers, client), now))};
            if (!std::exchange(is_swept_, true))
                scope.spawn_until_cancelled(drop_expired(shared_from_this()));
            co_return json_reply(200, json::write(session));
        }
        case Action::Renew:
            CO_TRY(directory_.renew(realm, token, std::move(content.addresses), now));
            co_return json_reply(200, json::write(TimeToLive()));
        case Action::AnswerClient:
            CO_TRY(directory_.answer(realm, token, nonce, std::move(*content.addresses)));
            co_return http::Reply{.status = 204};
        default:
            CO_TRY(check_hex("nonce", content.nonce, 32));
            CO_TRY(check_hex("obfs", content.obfs, 64));
            co_return co_await arrange_meeting(
                request, realm,
                {std::move(*content.addresses), std::move(content.nonce), std::move(content.obfs)});
    }
}

Task<Result<http::Reply>> Service::arrange_meeting(http::Request* request, std::string realm,
                                                   Meeting meeting) {
    const auto [registered, wait] = CO_TRY(directory_.call(realm, meeting, Clock::now()));
    (void)co_await race(wait_for(wait), race(sleep(kServerLimit), request->client_left()));
    if (wait->is_over) co_return refuse(kRealmNotFound);
    meeting.addresses = wait->answer.value_or(registered);
    co_return json_reply(200, json::write(meeting));
}

Result<std::string> Service::read_name(std::string_view segment) const {
    std::string name = percent_decode(segment);
    if (!is_utf8(name) || !names_.matches(name)) return refuse_request("invalid realm name");
    return name;
}

bool Service::is_member(std::string_view token) const {
    return !options_.token.empty() && is_equal_secret(as_bytes(token), as_bytes(options_.token));
}

std::string Service::ip_of(const http::Headers& headers, const IpAddress& client) const {
    const auto named = options_.trusted_proxy_header.empty()
                           ? std::nullopt
                           : headers.find(options_.trusted_proxy_header);
    if (!named) return client.text();
    const std::string_view first = trim(named->substr(0, named->find(',')));
    if (const auto address = parse_socket_address(first)) return address->ip.text();
    return IpAddress::parse(first).value_or(client).text();
}

Task<> Service::drop_expired(std::shared_ptr<Service> self) {
    const struct Sweeping {
        ~Sweeping() {
            service->is_swept_ = false;
            service->directory_.clear();  // the listener has stopped, if anybody is left
        }

        Service* service;
    } sweeping{self.get()};
    while (!self->directory_.is_empty()) {
        co_await sleep(1s);
        self->directory_.drop_expired(Clock::now());
    }
}

}  // namespace torvale::realm
