#include "dns/resolver.h"

#include <fmt/format.h>

#include <algorithm>
#include <cassert>
#include <utility>

#include "async/race.h"
#include "async/sync.h"
#include "base/text.h"
#include "dial/refusal.h"
#include "dns/query_report.h"
#include "log/log.h"

namespace torvale::dns {
namespace {

using namespace std::chrono_literals;
using std::chrono::seconds;

constexpr auto kExchangeLimit = 5s;
constexpr auto kFailureLife = 5s;
constexpr size_t kMostFlights = 10'000;

Error not_found(std::string host) {
    return refuse_dial(DialRefusal::Reason::IpNotFound, std::move(host));
}

// Signatures come only when they are asked for, and unchecked answers are for those who check
// themselves.
std::string cache_key(const Message& query) {
    std::string key = question_key(query.questions[0]);
    key.push_back(
        char((query.edns && query.edns->dnssec_ok ? 1 : 0) | (query.checking_disabled ? 2 : 0)));
    return key;
}

// Of the client's EDNS the servers get what concerns the answer. The rest is between him and us.
Message question_for_servers(const Message& query) {
    Message question{.id = query.id,
                     .recursion_desired = true,  // what they happen to know is no answer for others
                     .authentic_data = query.authentic_data,
                     .checking_disabled = query.checking_disabled,
                     .questions = {query.questions[0]}};
    if (query.edns)
        question.edns = {.dnssec_ok = query.edns->dnssec_ok, .options = query.edns->options};
    return question;
}

// Those who ask for the sake of a dial must not wait for a question that is waiting for this dial.
std::string flight_key(const Message& query, const Asker& asker) {
    std::string key = cache_key(query);
    key.push_back(asker.purpose == ResolvePurpose::ProxyServer);
    for (const DialStep* step = asker.chain.get(); step; step = step->before.get()) {
        key.push_back(char(step->kind));
        if (step->kind == DialStep::Kind::DnsRoute) {
            key += *step->name + '\0';
        } else {
            const std::string* node = step->name.get();
            key.append(reinterpret_cast<const char*>(&node), sizeof node);
        }
    }
    // A server may refuse these, which is no answer for others.
    const std::vector<uint8_t> options = query.edns ? query.edns->options : std::vector<uint8_t>();
    key.append(options.begin(), options.end());
    return key + fmt::format("{:5}", options.size());
}

// Proofs for certificates change while they are being looked for.
bool may_be_cached(const Question& question) {
    return question.type != Type::Txt ||
           !to_lower(question.name.text()).starts_with("_acme-challenge.");
}

seconds life_of(const Message& answer) {
    return answer.code == Code::ServerFailure ? kFailureLife : seconds(least_ttl(answer));
}

void add_report(const Asker& asker, const Answer& answer) {
    if (!answer.report || !asker.trace || asker.purpose == ResolvePurpose::ProxyServer) return;
    auto& reports = asker.trace->dns_queries;
    if (std::ranges::find(reports, *answer.report) == reports.end())
        reports.push_back(*answer.report);
}

std::vector<IpAddress> addresses_of(const Result<Answer>& answer, IpAddress::Family family) {
    std::vector<IpAddress> addresses;
    if (answer) addresses = addresses_in(answer->message->answers);
    std::erase_if(addresses, [&](const IpAddress& ip) { return ip.family != family; });
    return addresses;
}

// Servers say with other codes that they couldn't find out.
bool is_known(const Result<Answer>& answer) {
    if (!answer) return false;
    const Code code = answer->message->code;
    return code == Code::NoError || code == Code::NameError;
}

}  // namespace

Message Answer::copy() const {
    Message answer = *message;
    if (seconds_left) set_seconds_left(answer, *seconds_left);
    return answer;
}

void set_seconds_left(Message& message, uint32_t left) {
    for (auto* section : {&message.answers, &message.authorities, &message.additionals}) {
        if (section->empty()) continue;
        const uint32_t first = std::ranges::min_element(*section, {}, &Record::ttl)->ttl;
        for (Record& record : *section) {
            const uint64_t later = left ? uint64_t{left} + (record.ttl - first) : 1;
            record.ttl = uint32_t(std::min<uint64_t>(later, std::max(record.ttl, 1u)));
        }
    }
}

// A question on its way to the servers.
struct Resolver::Flight {
    explicit Flight(Token until) : stop(std::move(until)) {}

    const Token stop;
    const Clock::time_point begun = Clock::now();
    std::optional<Result<Answer>> outcome;
    WaitList waiting;

    void end(Result<Answer> answer) {
        outcome = std::move(answer);
        waiting.wake_all();
    }

    static Task<Result<Answer>> wait(FlightPtr flight) {
        while (!flight->outcome)
            co_await flight->waiting.wait();
        co_return *flight->outcome;
    }
};

// Tells those who wait also when the flight was dropped.
class Resolver::Landing {
  public:
    explicit Landing(FlightPtr flight) : flight_(std::move(flight)) {}
    Landing(Landing&&) = default;
    ~Landing() {
        if (flight_ && !flight_->outcome)
            flight_->end(fail(ErrorKind::Other, "dns query was dropped"));
    }

    Flight* operator->() const { return flight_.get(); }
    bool is_of(const FlightPtr& flight) const { return flight == flight_; }

  private:
    FlightPtr flight_;
};

Resolver::Resolver(ResolverSettings settings, TaskScope scope, std::shared_ptr<EventSink> events)
    : servers_(std::make_shared<const ServerChoice>(std::move(settings.servers))),
      ipv6_wait_(settings.ipv6_wait),
      longest_stale_(settings.longest_stale),
      scope_(std::move(scope)),
      events_(std::move(events)),
      cache_(settings.cache_size, settings.cache_policy) {}

std::optional<Answer> Resolver::find_cached(const Message& query, const Asker& asker) {
    const Question& question = query.questions[0];
    const Cached* cached = cache_.find(cache_key(query));
    if (!cached) return {};
    const auto left = cached->expires - Clock::now();
    if (left <= -longest_stale_) return {};
    Answer answer{.message = cached->message,
                  .seconds_left = uint32_t(std::max(std::chrono::ceil<seconds>(left), 0s).count())};
    if (is_watched(events_.get()))
        answer.report = report_query(events_.get(), {question, asker.purpose}, answer.message.get(),
                                     cached->upstream, true);
    if (left <= 0s) join_flight(query, asker, true);
    return answer;
}

Resolver::FlightPtr Resolver::join_flight(Message query, Asker asker, bool is_retry) {
    std::string key = flight_key(query, asker);
    const auto flying = flights_.find(key);
    if (flying != flights_.end()) return flying->second;
    if (flights_.size() >= kMostFlights) end_older_flights();
    return start_flight(std::move(key), std::move(query), std::move(asker), is_retry);
}

Resolver::FlightPtr Resolver::start_flight(std::string key, Message query, Asker asker,
                                           bool is_retry) {
    const auto flight = std::make_shared<Flight>(scope_.token().child());
    flights_[key] = flight;
    asker.deadline = Clock::now() + kExchangeLimit;
    asker.trace = nullptr;
    scope_.with_token(flight->stop)
        .start_until_cancelled(fly(shared_from_this(), std::move(key), Landing(flight),
                                   std::move(query), std::move(asker), is_retry));
    return flight;
}

// Questions that nobody answers mustn't stand in the way of new ones.
void Resolver::end_older_flights() {
    std::vector<std::pair<Clock::time_point, std::string>> all;
    for (const auto& [key, flight] : flights_)
        all.emplace_back(flight->begun, key);
    const auto half = all.begin() + all.size() / 2;
    std::ranges::nth_element(all, half);
    for (const auto& [begun, key] : std::ranges::subrange(all.begin(), half)) {
        const FlightPtr flight = std::move(flights_.extract(key).mapped());
        flight->end(fail(ErrorKind::Other, "too many DNS questions are waiting"));
        flight->stop.cancel();
    }
}

Task<> Resolver::fly(std::shared_ptr<Resolver> self, std::string key, Landing landing,
                     Message query, Asker asker, bool is_retry) {
    const AskedQuestion asked{query.questions[0], asker.purpose};
    auto found = co_await ask_servers(self->servers_, question_for_servers(query), asker);
    self->watch_servers(found);

    Result<Answer> answer = fail(ErrorKind::Other);
    if (found) {
        Message& message = found->message;
        message.edns.reset();
        if (uint16_t(message.code) > 15) {  // of the EDNS alone
            message.code = Code::ServerFailure;
            found->is_cacheable = false;
        }
        const auto shared = std::make_shared<const Message>(std::move(message));
        answer = Answer{.message = shared,
                        .report = report_query(self->events_.get(), asked, shared.get(),
                                               found->upstream, false)};
        self->remember(query, shared, std::move(*found));
    } else {
        report_query(self->events_.get(), asked, fail(found.error()), "", false);
        answer = fail(found.error());
    }

    const auto own = self->flights_.find(key);
    if (own != self->flights_.end() && landing.is_of(own->second)) {
        self->flights_.erase(own);
        // Whoever asks again soon finds this second attempt under way.
        if (!answer && !is_retry)
            self->start_flight(std::move(key), std::move(query), std::move(asker), true);
    }
    landing->end(std::move(answer));
}

// Says once that the servers are silent, and once that they are back. An answer that a name has a
// broken zone is an answer.
void Resolver::watch_servers(const Result<GroupAnswer>& answer) {
    constexpr int kSilence = 4;
    if (!answer && answer.error().kind != ErrorKind::Other) {
        if (++unanswered_ == kSilence)
            log_warning(
                "[DNS] no server answers, so no name can be resolved: check the network, and the "
                "servers under dns in the profile ({})",
                answer.error().text());
        return;
    }
    if (unanswered_ >= kSilence) log_info("[DNS] the servers answer again");
    unanswered_ = 0;
}

void Resolver::remember(const Message& query, std::shared_ptr<const Message> message,
                        GroupAnswer answer) {
    const std::string key = cache_key(query);
    seconds life = life_of(*message);
    // Many servers inside tunnels don't say for how long a name has no address.
    if (servers_->know_different_names && message->answers.empty())
        life = std::max<seconds>(life, kFailureLife);
    if (answer.is_cacheable && life > 0s && may_be_cached(query.questions[0])) {
        const size_t bytes = 2 * key.size() + sizeof(Cached) + memory_of(*message);
        cache_.insert(key, {std::move(message), std::move(answer.upstream), Clock::now() + life},
                      bytes);
    } else {
        cache_.erase(key);  // what was known before is outdated
    }
}

Resolver::Pending Resolver::begin(const Message& query, const Asker& asker) {
    assert(scope_.loop().is_here());
    if (auto cached = find_cached(query, asker)) return std::move(*cached);
    return join_flight(query, asker, false);
}

Task<Result<Answer>> Resolver::finish(Pending pending, Asker asker) {
    Result<Answer> answer = fail(ErrorKind::Other);
    if (auto* known = std::get_if<Answer>(&pending))
        answer = std::move(*known);
    else
        answer = co_await Flight::wait(std::get<FlightPtr>(std::move(pending)));
    if (answer) add_report(asker, *answer);
    co_return answer;
}

Task<Result<Answer>> Resolver::answer(Message query, Asker asker) {
    if (query.questions.empty())
        co_return fail(ErrorKind::Other, "should have one question at least");
    co_return co_await finish(begin(query, asker), std::move(asker));
}

Task<Result<FoundAddresses>> Resolver::look_up(std::string host, IpStrategy strategy, Asker asker) {
    const auto query = make_query(host, Type::A);
    const auto query6 = make_query(host, Type::Aaaa);
    if (!query) co_return fail(not_found(std::move(host)));
    FoundAddresses found;
    Result<Answer> answer = fail(not_found(host));
    std::optional<Pending> pending, pending6;
    if (strategy != IpStrategy::Ipv6) pending = begin(*query, asker);
    if (strategy != IpStrategy::Ipv4) pending6 = begin(*query6, asker);
    if (pending) {
        answer = co_await finish(std::move(*pending), asker);
        found.v4 = addresses_of(answer, IpAddress::Family::V4);
        found.is_whole &= is_known(answer);
    }
    if (pending6) {
        auto answer6 = finish(std::move(*pending6), std::move(asker));
        if (pending) {
            const auto in_time = co_await timeout(ipv6_wait_, std::move(answer6));
            found.v6 = addresses_of(in_time, IpAddress::Family::V6);
            found.is_whole &= is_known(in_time);
        } else {
            answer = co_await std::move(answer6);
            found.v6 = addresses_of(answer, IpAddress::Family::V6);
            found.is_whole &= is_known(answer);
        }
    }
    if (!found.v4.empty() || !found.v6.empty()) co_return found;
    if (servers_->know_different_names)  // who does know this one may answer the next time
        for (const auto& asked : {query, query6})
            cache_.erase(cache_key(*asked));
    co_return fail(answer ? not_found(std::move(host)) : answer.error());
}

seconds Resolver::time_left(std::string_view host, Type type) {
    const auto query = make_query(host, type);
    const Cached* known = query ? cache_.find(cache_key(*query)) : nullptr;
    if (!known) return 0s;
    return std::max(std::chrono::floor<seconds>(known->expires - Clock::now()), 0s);
}

void Resolver::clear() {
    flights_.clear();
    cache_.clear();
}

}  // namespace torvale::dns
