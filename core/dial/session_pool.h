#pragma once

#include <algorithm>
#include <chrono>
#include <concepts>
#include <functional>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "async/race.h"
#include "dial/session_slot.h"
#include "net/stream.h"

namespace torvale {

// The connections to a node that its streams share, as many as the settings want. Each new stream
// goes to the least used one, and to one that says that it `may_stand_still` only if it must. For
// the main loop.
template <Session T>
    requires requires(const T& session) {
        { session.streams() } -> std::convertible_to<size_t>;
        { session.most_streams() } -> std::convertible_to<std::optional<size_t>>;  // that fit in
        { session.last_heard() } -> std::convertible_to<Clock::time_point>;
        // When it asked something that its server has said nothing since, for so long that it takes
        // no further streams.
        { session.silent_since() } -> std::convertible_to<std::optional<Clock::time_point>>;
    }
class SessionPool {
  public:
    // A further connection is opened once all carry `min_streams`, but no more than
    // `max_connections`; without those, once all carry `max_streams`. 0: not given.
    struct Settings {
        size_t max_connections = 0;
        size_t min_streams = 0;
        size_t max_streams = 0;
        size_t usual_limit = SIZE_MAX;        // of streams, until a server has said its own
        std::chrono::seconds dial_limit{15};  // of a connection, and of a stream in it
    };
    using Dial = std::function<Task<Result<std::shared_ptr<T>>>(DialContext)>;
    template <class S>
    using OpenStream = std::function<Task<Result<std::unique_ptr<S>>>(std::shared_ptr<T>)>;

    SessionPool(TaskScope scope, const Settings& settings, Dial dial)
        : way_(std::make_shared<Way>(std::move(scope), settings.dial_limit, std::move(dial))),
          settings_(settings) {}

    // Opens a stream in one of them. Should that one have gone just now, or not be reached, another
    // does better.
    template <std::derived_from<Stream> S = Stream>
    Task<Result<std::unique_ptr<S>>> open(DialContext context,
                                          std::type_identity_t<OpenStream<S>> open_stream) {
        for (bool is_second = false;; is_second = true) {
            auto stream =
                co_await open_in<S>(choose(context.barred_node.has_value()), context, open_stream);
            const bool is_late = context.deadline && Clock::now() >= *context.deadline;
            if (stream || is_second || is_late) co_return stream;
        }
    }

    // The network has changed.
    void reset() {
        for (const auto& carrier : carriers_)
            carrier->session.reset();
        for (const auto& known : std::exchange(way_->dialed, {}))
            if (const auto session = known.lock()) session->close();
    }

  private:
    struct Way {
        TaskScope scope;
        Clock::duration limit;
        Dial dial;
        std::vector<std::weak_ptr<T>> dialed;  // also those that take no more, and lost their place
    };

    struct Carrier {
        explicit Carrier(const std::shared_ptr<Way>& way) : session(way->scope, way, connect) {}

        size_t streams() const {
            const auto open = session.current();
            return opening + (open ? open->streams() : 0);
        }
        bool may_stand_still() const {
            if constexpr (requires(const T& open) { open.may_stand_still(); }) {
                const auto open = session.current();
                return open && open->may_stand_still();
            }
            return false;
        }
        auto use() const { return std::pair(may_stand_still(), streams()); }

        SessionSlot<T> session;
        size_t opening = 0;  // streams that wait for it
    };

    class Opening {
      public:
        explicit Opening(Carrier& carrier) : count_(carrier.opening) { ++count_; }
        Opening(const Opening&) = delete;
        ~Opening() { --count_; }

      private:
        size_t& count_;
    };

    template <class S>
    Task<Result<std::unique_ptr<S>>> open_in(std::shared_ptr<Carrier> carrier, DialContext context,
                                             OpenStream<S> open_stream) {
        const Opening opening(*carrier);
        const auto session = CO_TRY(co_await carrier->session.acquire(context));
        const auto began = Clock::now();
        auto stream =
            co_await within(context.deadline, timeout(settings_.dial_limit, open_stream(session)));
        carrier->session.judge(session, stream, began);
        co_return stream;
    }

    std::shared_ptr<Carrier> choose(bool is_private) {
        if (is_private) return std::make_shared<Carrier>(way_);
        // Once one falls silent, others may be dead as well, though nobody has asked them.
        for (const auto& known : way_->dialed)
            if (const auto session = known.lock())
                silent_since_ = std::max(silent_since_, session->silent_since());
        std::erase_if(carriers_, [this](const auto& carrier) {
            const auto open = carrier->session.current();
            return carrier->opening == 0 && (!open || open->last_heard() < silent_since_);
        });
        std::shared_ptr<Carrier> best;
        for (const auto& carrier : carriers_)
            if (has_room(*carrier) && (!best || carrier->use() < best->use())) best = carrier;
        if (best && takes_one_more(*best)) return best;
        return carriers_.emplace_back(std::make_shared<Carrier>(way_));
    }

    bool has_room(const Carrier& carrier) const {
        const auto open = carrier.session.current();
        if (open && open->last_heard() < silent_since_) return false;
        const auto most = open ? open->most_streams() : std::nullopt;
        return carrier.streams() < most.value_or(settings_.usual_limit);
    }

    bool takes_one_more(const Carrier& carrier) const {
        const size_t streams = carrier.may_stand_still() ? SIZE_MAX : carrier.streams();
        if (streams == 0) return true;
        if (settings_.max_connections > 0)
            return carriers_.size() >= settings_.max_connections || streams < settings_.min_streams;
        return (settings_.min_streams == 0 && settings_.max_streams == 0) ||
               streams < settings_.max_streams;
    }

    static Task<Result<std::shared_ptr<T>>> connect(std::shared_ptr<Way> way, DialContext context) {
        auto session = CO_TRY(co_await timeout(way->limit, way->dial(std::move(context))));
        std::erase_if(way->dialed, [](const auto& old) { return old.expired(); });
        way->dialed.push_back(session);
        co_return session;
    }

    const std::shared_ptr<Way> way_;
    const Settings settings_;
    std::vector<std::shared_ptr<Carrier>> carriers_;
    std::optional<Clock::time_point> silent_since_;  // one of them
};

}  // namespace torvale
