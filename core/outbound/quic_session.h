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

    explicit QuicSession(std::shared_ptr<const Way> way) : slot_(way->scope, way, dial) {}

    Task<Result<std::shared_ptr<T>>> open(DialContext context) {
        return slot_.acquire(std::move(context));
    }

    // Makes something of a session, of a new one if the first doesn't serve.
    template <class Made>
    Task<Result<Made>> use(DialContext context,
                           std::function<Task<Result<Made>>(std::shared_ptr<T>)> make) {
        return slot_.template use<Made>(std::move(context), std::move(make));
    }

    void reset() { slot_.reset(); }

  private:
    static Task<Result<std::shared_ptr<T>>> dial(std::shared_ptr<const Way> way,
                                                 DialContext context) {
        const auto limit = way->limit;
        return timeout(limit, connect(std::move(way), std::move(context)));
    }

    static Task<Result<std::shared_ptr<T>>> connect(std::shared_ptr<const Way> way,
                                                    DialContext context) {
        auto connection =
            CO_TRY(co_await quic::dial_node(way->node, std::move(context), way->scope));
        co_return co_await way->log_in(std::move(connection), way->scope);
    }

    SessionSlot<T> slot_;
};

}  // namespace torvale
