#include "providers/node_budget.h"

#include "base/byte_budget.h"

namespace torvale {

Result<> NodeBudget::set(const std::string& provider, uint64_t bytes) {
    uint64_t& taken = taken_[provider];
    const uint64_t total = total_ - taken + bytes;
    if (total > kMost && bytes > taken)
        return fail(Error(ErrorKind::InvalidData, std::make_shared<BudgetExceeded>(kMost, total)));
    taken = bytes;
    total_ = total;
    return {};
}

}  // namespace torvale
