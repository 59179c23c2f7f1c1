#pragma once

#include <concepts>
#include <functional>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "async/race.h"
#include "async/sync.h"
#include "async/task_scope.h"
#include "dial/context.h"
#include "dial/refusal.h"

namespace torvale {

// A connection to a node that carries many others.
template <class T>
concept Session = requires(T& session) {
    { std::as_const(session).is_open() } -> std::convertible_to<bool>;  // takes one more
    session.close();
};

// For the dial of a connection that others will use too, whatever becomes of the one that asks.
inline DialContext shared_dial(DialContext context) {
    if (!context.barred_node) context.deadline.reset();
    context.trace.reset();
    context.is_shared = true;
    context.for_datagrams = false;
    return context;
}

// The one session that all connections through a node share. Whoever needs it first has it dialed,
// and the others wait for the same outcome. A dial goes on when those who wait for it have gone, so
// that the next one finds it done, and may outlive the slot with everything around it. Belongs to
// one loop.
template <Session T>
class SessionSlot {
  public:
    using Dialed = Result<std::shared_ptr<T>>;

    template <class Way>
    using DialBy = std::type_identity_t<Task<Dialed> (*)(std::shared_ptr<Way>, DialContext)>;

    // Sessions are dialed by a plain function, which has nothing but `way`, which lives as long,
    // and a context. It must bring a time limit of its own.
    template <class Way>
    SessionSlot(TaskScope scope, std::shared_ptr<Way> way, DialBy<Way> dial)
        : scope_(std::move(scope)),
          dial_([way = std::move(way), dial, self = self_](const DialContext& context) {
              DialContext own = shared_dial(context);
              own.chain = std::make_shared<DialStep>(DialStep::Kind::SharedDial, self,
                                                     std::move(own.chain));
              return dial_by(dial, way, std::move(own));
          }) {}
    ~SessionSlot() { state_->flight.reset(); }

    // The wait for a dial ends at the context's deadline. Whoever mustn't pass through some node
    // gets a session of his own, and so does a script that would have to wait for others. `old` is
    // one that won't do, but goes on serving others until there is a new one.
    Task<Dialed> acquire(DialContext context, std::shared_ptr<T> old = nullptr) {
        if (context.barred_node) co_return co_await dial_(context);
        for (;;) {
            if (auto session = current(); session && session != old) co_return session;
            auto flight = state_->flight;
            if (!flight) break;
            CO_TRY(refuse_own_dial(context.chain));
            if (context.for_script) co_return co_await dial_(context);
            auto dialed = co_await within(context.deadline, outcome_of(flight));
            if (!flight->is_called_off) co_return dialed;
        }
        const auto flight = state_->flight = std::make_shared<Flight>();
        scope_.start_until_cancelled(run(Landing{state_, flight}, dial_(context)));
        co_return co_await within(context.deadline, outcome_of(flight));
    }

    // Makes something of the session. Where that fails the session may have died without a sign,
    // and a new one gets a try.
    template <class Made>
    Task<Result<Made>> use(DialContext context,
                           std::function<Task<Result<Made>>(std::shared_ptr<T>)> make) {
        for (bool is_second = false;; is_second = true) {
            const auto session = CO_TRY(co_await acquire(context));
            const auto began = Clock::now();
            auto made = co_await within(context.deadline, make(session));
            judge(session, made, began);
            if (made || is_second || made.error().kind == ErrorKind::TimedOut) co_return made;
            discard(session);
        }
    }

    // Of a session that somebody has tried to make something of since `began`. One of which nobody
    // gets anything any more isn't for the next user: its streams may all be taken, for good.
    template <class Made>
    void judge(const std::shared_ptr<T>& session, const Result<Made>& made,
               Clock::time_point began) {
        constexpr auto kPatience = std::chrono::seconds(2);
        if (made)
            state_->last_made = Clock::now();
        else if (made.error().kind == ErrorKind::TimedOut && state_->last_made <= began &&
                 Clock::now() - began >= kPatience)
            discard(session);
    }

    // Null when there is none that takes one more.
    std::shared_ptr<T> current() const {
        return state_->session && state_->session->is_open() ? state_->session : nullptr;
    }

    // For a session that has failed its user: the next one is dialed anew.
    void discard(const std::shared_ptr<T>& session) {
        if (state_->session == session) state_->session.reset();
    }

    // The network has changed. A dial under way comes to nothing, and others who wait for it dial
    // anew.
    void reset() {
        if (const auto flight = std::exchange(state_->flight, nullptr)) {
            flight->is_called_off = true;
            flight->outcome = network_changed();
            flight->landed.wake_all();
        }
        for (const auto& known : std::exchange(state_->known, {}))
            if (const auto session = known.lock()) session->close();
        state_->session.reset();
    }

  private:
    struct Flight {
        std::optional<Dialed> outcome;
        bool is_called_off = false;
        WaitList landed;
    };
    struct State {
        std::shared_ptr<T> session;
        std::vector<std::weak_ptr<T>> known;  // also those that others have followed
        Clock::time_point last_made{};
        std::shared_ptr<Flight> flight;  // the dial under way, if its session is still wanted
    };

    // Tells those who wait, also when the dial is dropped.
    struct Landing {
        std::shared_ptr<State> state;
        std::shared_ptr<Flight> flight;

        Landing(std::shared_ptr<State> s, std::shared_ptr<Flight> f)
            : state(std::move(s)), flight(std::move(f)) {}
        Landing(Landing&&) = default;
        ~Landing() {
            if (!flight) return;
            if (!flight->outcome)
                flight->outcome = fail(ErrorKind::Cancelled, "the shared dial was dropped");
            if (state->flight == flight) state->flight.reset();
            flight->landed.wake_all();
        }
    };

    template <class Way>
    static Task<Dialed> dial_by(DialBy<Way> dial, std::shared_ptr<Way> way, DialContext context) {
        co_return co_await dial(way, std::move(context));
    }

    static Task<> run(Landing landing, Task<Dialed> dial) {
        Dialed dialed = co_await std::move(dial);
        if (dialed && landing.state->flight != landing.flight) {
            (*dialed)->close();
            dialed = network_changed();
        }
        if (dialed) {
            std::erase_if(landing.state->known, [](const auto& old) { return old.expired(); });
            landing.state->known.push_back(*dialed);
            landing.state->session = *dialed;
        }
        landing.flight->outcome = std::move(dialed);
    }

    // A dial whose way leads through its own node would wait for itself.
    Result<> refuse_own_dial(const DialChain& chain) const {
        const DialStep* node = nullptr;
        for (const DialStep* step = chain.get(); step; step = step->before.get()) {
            if (step->name == self_)
                return fail(refuse_dial(DialRefusal::Reason::DialerLoop, node ? *node->name : ""));
            if (step->kind == DialStep::Kind::Node) node = step;
        }
        return {};
    }

    static Dialed network_changed() {
        return fail(ErrorKind::ConnectionReset, "the network changed while connecting");
    }

    static Task<Dialed> outcome_of(std::shared_ptr<Flight> flight) {
        while (!flight->outcome)
            co_await flight->landed.wait();
        co_return *flight->outcome;
    }

    const TaskScope scope_;
    const NodeName self_ = std::make_shared<const std::string>();  // in the chains of its dials
    const std::function<Task<Dialed>(const DialContext&)> dial_;
    const std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace torvale
