#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>

#include "async/task.h"
#include "async/task_scope.h"
#include "base/core_events.h"
#include "base/error.h"
#include "dial/host_resolver.h"
#include "dns/cache.h"
#include "dns/message.h"
#include "dns/server_choice.h"

namespace torvale::dns {

// An answer that many may share. It has no EDNS, and the id of nobody's query.
struct Answer {
    std::shared_ptr<const Message> message;
    std::optional<uint32_t> seconds_left;  // of one from the cache; 0: it has expired
    std::optional<uint64_t> report;        // the event that tells of it

    Message copy() const;  // with the times to live that are left
};

// As if the first of the records were to expire then, and the others after it as before. What has
// expired lives for one more second.
void set_seconds_left(Message& message, uint32_t seconds);

struct ResolverSettings {
    ServerChoice servers;
    std::chrono::milliseconds ipv6_wait{100};  // once the IPv4 addresses are there
    std::chrono::hours longest_stale{24};      // an answer that has expired is still given out
    size_t cache_size = 4096;
    CachePolicy cache_policy = CachePolicy::Recent;
};

struct FoundAddresses : ResolvedAddresses {
    bool is_whole = true;  // each kind that was asked for has been answered in time
};

// Answers questions from its cache or by a set of servers. The same question from several askers is
// asked once, and to the end when they leave, for the cache's sake. What has expired may still be
// given out, while it is asked for anew. Lives on the main loop.
class Resolver : public std::enable_shared_from_this<Resolver> {
  public:
    Resolver(ResolverSettings settings, TaskScope scope, std::shared_ptr<EventSink> events);

    // To the query's first question.
    Task<Result<Answer>> answer(Message query, Asker asker);

    // Never without an address.
    Task<Result<FoundAddresses>> look_up(std::string host, IpStrategy strategy, Asker asker);

    // For how long what it knows will hold; 0: it knows nothing.
    std::chrono::seconds time_left(std::string_view host, Type type);

    const std::shared_ptr<const ServerChoice>& servers() const { return servers_; }
    size_t cached_answers() const { return cache_.size(); }
    size_t cache_capacity() const { return cache_.capacity(); }
    size_t cached_bytes() const { return cache_.bytes(); }  // estimated
    void clear();

  private:
    struct Cached {
        std::shared_ptr<const Message> message;
        std::string upstream;
        Clock::time_point expires;
    };
    struct Flight;
    class Landing;
    using FlightPtr = std::shared_ptr<Flight>;
    using Pending = std::variant<Answer, FlightPtr>;

    Pending begin(const Message& query, const Asker& asker);
    std::optional<Answer> find_cached(const Message& query, const Asker& asker);
    FlightPtr join_flight(Message query, Asker asker, bool is_retry);
    FlightPtr start_flight(std::string key, Message query, Asker asker, bool is_retry);
    void end_older_flights();
    static Task<> fly(std::shared_ptr<Resolver> self, std::string key, Landing landing,
                      Message query, Asker asker, bool is_retry);
    void watch_servers(const Result<GroupAnswer>& answer);
    void remember(const Message& query, std::shared_ptr<const Message> message, GroupAnswer answer);
    static Task<Result<Answer>> finish(Pending pending, Asker asker);

    const std::shared_ptr<const ServerChoice> servers_;
    const std::chrono::milliseconds ipv6_wait_;
    const std::chrono::hours longest_stale_;
    const TaskScope scope_;
    const std::shared_ptr<EventSink> events_;
    Cache<std::string, Cached> cache_;
    std::unordered_map<std::string, FlightPtr> flights_;
    int unanswered_ = 0;  // questions in a row
};

}  // namespace torvale::dns
