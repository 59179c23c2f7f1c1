#include "realm/registration.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "async/race.h"
#include "async/wait_for.h"
#include "json/value.h"
#include "log/log.h"
#include "realm/events.h"
#include "realm/messages.h"
#include "realm/punch.h"
#include "realm/stun.h"

namespace torvale::realm {
namespace {

using namespace std::chrono_literals;

constexpr auto kRequestLimit = 10s;
constexpr auto kAnswerLimit = 4s;    // to a client who wants to meet
constexpr auto kFarewellLimit = 2s;  // whoever stops the listener waits for it
constexpr auto kFreshFor = 10s;      // our own addresses, for clients
constexpr auto kStunLimit = 1s;      // where older ones have to do else

class BackOff {
  public:
    Task<> wait() {
        co_await sleep(std::exchange(next_, std::min<Clock::duration>(2 * next_, 30s)));
    }
    void reset() { next_ = 1s; }

  private:
    Clock::duration next_ = 1s;
};

Task<Result<std::string>> in_time(Clock::duration limit, std::string_view what,
                                  Task<Result<std::string>> task) {
    auto answer = co_await timeout(limit, std::move(task));
    if (!answer && answer.error().kind == ErrorKind::TimedOut)
        co_return fail(ErrorKind::TimedOut, fmt::format("realm {} timed out", what));
    co_return answer;
}

std::chrono::seconds life_in(const json::Value& answer) {
    constexpr int64_t kLongest = 24 * 3600;
    const int64_t* ttl = answer.find<int64_t>("ttl");
    return std::chrono::seconds(ttl && *ttl >= 0 ? std::min(*ttl, kLongest) : kLifeOfRealm);
}

bool is_session_lost(const Error& error) {
    const auto* failure = error.find<ControlFailure>();
    return failure && (failure->status == 401 || failure->status == 404);
}

}  // namespace

Registration::Registration(RegistrationOptions options, SharedPort::Send send,
                           std::shared_ptr<const ServerContext> context)
    : options_(std::move(options)),
      context_(std::move(context)),
      service_(options_.service,
               [this]() -> Task<Result<std::unique_ptr<Stream>>> {
                   return Result<std::unique_ptr<Stream>>(connect_through_tunnel(
                       *context_, options_.service.url.address(), options_.outbound));
               },
               {}),
      port_(std::move(send)) {}

Task<> Registration::run(std::shared_ptr<Registration> self) {
    const Token& stopped = self->context_->scope.token();
    (void)co_await race(self->keep_registered(), race(self->keep_hearing(), stopped.wait()));
    if (!self->session_.empty()) (void)co_await timeout(kFarewellLimit, self->ask("DELETE", ""));
}

Task<> Registration::keep_registered() {
    for (BackOff back_off;;) {
        auto life = co_await enter();
        if (!life) {
            log_warning("hysteria2 realm register failed: {}", life.error().text());
            co_await back_off.wait();
            continue;
        }
        back_off.reset();
        while (!session_.empty()) {
            (void)co_await race(sleep(std::max(*life / 2, 1s)), wait_for(&session_doubted_));
            auto renewed = co_await renew();
            if (renewed) {
                life = renewed;
            } else if (is_session_lost(renewed.error())) {
                log_warning("hysteria2 realm session lost ({}), re-registering",
                            renewed.error().text());
                use_session("");
            } else {
                log_warning("hysteria2 realm heartbeat failed (keeping session): {}",
                            renewed.error().text());
            }
        }
    }
}

Task<Result<Registration::Life>> Registration::enter() {
    auto found = co_await find_own_addresses();
    if (!found && own_.empty()) co_return fail(found.error());
    Addresses own = std::move(found).value_or(own_);
    const auto answer = CO_TRY(co_await in_time(
        kRequestLimit, "register", ask("POST", "", json::write(realm::Addresses{texts_of(own)}))));
    const auto said = json::read<json::Value>(answer);
    if (!said) co_return fail(said.error().while_doing("decode register response"));
    const std::string* session = said->find<std::string>("session_id");
    if (!session || session->empty())
        co_return fail(ErrorKind::InvalidData, "register response missing session_id");
    announced_ = std::move(own);
    use_session(*session);
    co_return life_in(*said);
}

Task<Result<Registration::Life>> Registration::renew() {
    const auto own = co_await find_own_addresses();
    const bool is_news = own && *own != announced_;
    const auto answer = CO_TRY(co_await in_time(
        kRequestLimit, "heartbeat",
        ask("POST", "/heartbeat",
            is_news ? json::write(realm::Addresses{texts_of(*own)}) : std::string())));
    if (is_news) announced_ = *own;
    co_return life_in(json::read<json::Value>(answer).value_or(json::Value()));
}

void Registration::use_session(std::string session) {
    session_ = std::move(session);
    session_changed_.wake_all();
}

// The service forgets its servers when it starts anew. The events tell so long before the next sign
// of life is due.
Task<> Registration::keep_hearing() {
    for (BackOff back_off;;) {
        while (session_.empty())
            co_await session_changed_.wait();
        const std::string session = session_;
        auto events = co_await timeout(kRequestLimit, service_.begin(request("GET", "/events")));
        if (events) {
            back_off.reset();
            (void)co_await race(hear(events->get()), wait_for(&session_changed_));
        } else {
            if (events.error().kind == ErrorKind::TimedOut)
                log_debug("hysteria2 realm SSE open timed out");
            else
                log_debug("hysteria2 realm SSE open failed: {}", events.error().text());
            if (is_session_lost(events.error())) session_doubted_.wake_all();
        }
        if (session_ == session) co_await back_off.wait();
    }
}

Task<> Registration::hear(http::Client* events) {
    for (EventReader reader;;) {
        const auto piece = co_await events->read_body();
        if (!piece || piece->empty()) co_return;
        const auto ended = reader.add(piece->data());
        if (!ended) co_return;
        for (const Event& event : *ended) {
            if (event.name != "punch") continue;
            auto client = read_peer(event.data, BadAddresses::Skip);
            if (client)
                context_->scope.spawn_until_cancelled(meet(shared_from_this(), std::move(*client)));
        }
    }
}

Task<> Registration::meet(std::shared_ptr<Registration> self, Peer client) {
    const auto permit = self->meetings_.try_take();
    if (!permit) co_return;
    auto own = self->own_;
    if (Clock::now() - self->own_since_ >= kFreshFor)
        own =
            (co_await timeout(own.empty() ? kAnswerLimit : kStunLimit, self->find_own_addresses()))
                .value_or(own);
    bool is_told = false;
    if (!own.empty() && !self->session_.empty())
        is_told = (co_await timeout(kAnswerLimit,
                                    self->ask("POST", "/connects/" + encode_segment(client.nonce),
                                              json::write(realm::Addresses{texts_of(own)}))))
                      .has_value();
    // The service gives a client the addresses that it knows when it has waited for ours in vain.
    co_await self->port_.punch(punch_targets(client.addresses), client.secret,
                               is_told ? kPunchLimit : 2 * kPunchLimit);
}

Task<Result<Registration::Addresses>> Registration::find_own_addresses() {
    const Asker asker{ResolvePurpose::ProxyServer, {}, nullptr, nullptr};
    auto servers =
        CO_TRY(co_await resolve_stun_servers(options_.stun_servers, options_.resolver, asker));
    own_ = CO_TRY(co_await port_.ask_stun_servers(std::move(servers)));
    keep_few(own_);
    own_since_ = Clock::now();
    co_return own_;
}

ControlRequest Registration::request(std::string_view method, std::string_view action,
                                     std::string body) const {
    return {.method = method,
            .path = fmt::format("/v1/{}{}", encode_segment(options_.realm), action),
            .bearer = session_.empty() ? options_.token : session_,
            .body = std::move(body),
            .names_steps = method != "GET"};
}

}  // namespace torvale::realm
