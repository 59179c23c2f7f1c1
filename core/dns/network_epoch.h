#pragma once

#include <chrono>
#include <cstdint>
#include <utility>
#include <variant>

#include "async/race.h"
#include "async/sync.h"
#include "async/task.h"
#include "base/error.h"

namespace torvale::dns {

// How long a connection that was there before may take to answer before a new one is tried: it may
// have died without a sign.
constexpr std::chrono::seconds kPatience{2};

// The time between two changes of the network. Connections of an earlier one aren't kept, and
// attempts that such a change interrupts fail at once.
class NetworkEpoch {
  public:
    uint64_t number() const { return number_; }

    void end() {
        ++number_;
        ended_.wake_all();
    }

    template <class T>
    Task<Result<T>> connect(Task<Result<T>> attempt) {
        auto outcome = co_await race(next(), std::move(attempt));
        if (outcome.index() == 0)
            co_return fail(ErrorKind::ConnectionReset, "the network changed while connecting");
        co_return std::get<1>(std::move(outcome));
    }

  private:
    Task<> next() { co_await ended_.wait(); }

    uint64_t number_ = 0;
    WaitList ended_;
};

}  // namespace torvale::dns
