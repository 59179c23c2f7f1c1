#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "async/sync.h"
#include "async/task.h"
#include "base/error.h"

namespace torvale {

// Whether the engine takes calls: from `init` to a shutdown. Each such time is a life with a number
// of its own, so that a call that waited through a shutdown isn't taken for a later one.
class Lifecycle {
  public:
    // Fails when the engine takes no calls now.
    Result<uint64_t> life() const;
    Result<> check(uint64_t life) const;

    Task<Result<>> begin();  // waits for the end of a running shutdown

    // A running shutdown. When it is dropped before it has finished, another one is owed before the
    // next life can begin.
    class Shutdown {
      public:
        explicit Shutdown(Lifecycle& lifecycle) : lifecycle_(&lifecycle) {}
        Shutdown(Shutdown&& other) noexcept
            : lifecycle_(std::exchange(other.lifecycle_, nullptr)) {}
        ~Shutdown() {
            if (lifecycle_) lifecycle_->set(State::ShutdownOwed);
        }
        void finish() { std::exchange(lifecycle_, nullptr)->set(State::Off); }

      private:
        Lifecycle* lifecycle_;
    };

    // Nothing when there is nothing to take down, or when somebody else just did: a second shutdown
    // joins the first.
    Task<std::optional<Shutdown>> begin_shutdown();

  private:
    enum class State : uint8_t { Off, On, ShuttingDown, ShutdownOwed };

    void set(State state);

    State state_ = State::Off;
    uint64_t life_ = 0;
    WaitList changed_;
};

}  // namespace torvale
