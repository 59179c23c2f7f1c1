#pragma once

#include <cstdint>

#include "base/error.h"

namespace torvale {

// Something was longer than it may be.
struct BudgetExceeded : ErrorCause {
    uint64_t limit;
    uint64_t attempted;  // how many bytes it would have been so far

    BudgetExceeded(uint64_t may, uint64_t would) : limit(may), attempted(would) {}
    std::string text() const override;
};

// Bounds how much is read from a source that nobody vouches for: spend each piece before using it.
class ByteBudget {
  public:
    explicit ByteBudget(uint64_t limit) : limit_(limit) {}

    Result<> spend(uint64_t bytes);  // fails with `BudgetExceeded` and then spends nothing
    uint64_t left() const { return limit_ - spent_; }

  private:
    uint64_t limit_;
    uint64_t spent_ = 0;
};

}  // namespace torvale
