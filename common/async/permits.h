#pragma once

#include <cstddef>
#include <optional>
#include <utility>

#include "async/sync.h"
#include "async/task.h"

namespace torvale {

// Lets only so many coroutines of one loop do something at a time:
//
//     const auto permit = co_await permits.take();
class Permits {
  public:
    explicit Permits(size_t count) : free_(count) {}

    class Permit {
      public:
        explicit Permit(Permits& permits) : permits_(&permits) { --permits.free_; }
        Permit(Permit&& other) noexcept : permits_(std::exchange(other.permits_, nullptr)) {}
        ~Permit() {
            if (!permits_) return;
            ++permits_->free_;
            permits_->returned_.wake_one();
        }

      private:
        Permits* permits_;
    };

    Task<Permit> take() {
        while (free_ == 0)
            co_await returned_.wait();
        co_return Permit(*this);
    }

    std::optional<Permit> try_take() {
        if (free_ == 0) return {};
        return Permit(*this);
    }

  private:
    size_t free_;
    WaitList returned_;
};

}  // namespace torvale
