#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "async/race.h"
#include "dial/session_slot.h"
#include "quic/client.h"

namespace torvale {

// A session over QUIC that is dialed when somebody needs it and shared from then on. `T` is what
// the protocol makes of a connection. Belongs to one loop.
template <Session T>
class QuicSession {
  public:
    // The protocol's login on a new connection.
    using LogIn = std::function<Task<Result<std::shared_ptr<T>>>(std::shared_ptr<quic::Connection>,
                                                                 TaskScope)>;
    struct Way {
        quic::NodeOptions node;
        Clock::duration limit;  // of the dial with the login
        LogIn log_in;
        TaskScope scope;
    };

    explicit QuicSession(std::shared_ptr<const Way> way)
        : way_(std::move(way)), slot_(way_->scope) {}

    Task<Result<std::shared_ptr<T>>> open(DialContext context) {
        auto dialed = timeout(way_->limit, dial(way_, shared_dial(context)));
        return slot_.acquire(std::move(context), std::move(dialed));
    }

    // Makes something of a session. Where that fails the session may have died without a sign, and
    // a new one gets a try.
    template <class Made>
    Task<Result<Made>> use(DialContext context,
                           std::function<Task<Result<Made>>(std::shared_ptr<T>)> make) {
        for (bool is_second = false;; is_second = true) {
            auto session = CO_TRY(co_await open(context));
            auto made = co_await within(context.deadline, make(session));
            if (made || is_second || made.error().kind == ErrorKind::TimedOut) co_return made;
            slot_.discard(session);
        }
    }

    void reset() { slot_.reset(); }

  private:
    static Task<Result<std::shared_ptr<T>>> dial(std::shared_ptr<const Way> way,
                                                 DialContext context) {
        auto connection =
            CO_TRY(co_await quic::dial_node(way->node, std::move(context), way->scope));
        co_return co_await way->log_in(std::move(connection), way->scope);
    }

    const std::shared_ptr<const Way> way_;  // a dial may outlive this object
    SessionSlot<T> slot_;
};

}  // namespace torvale
