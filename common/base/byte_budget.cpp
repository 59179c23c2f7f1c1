#include "base/byte_budget.h"

#include <fmt/format.h>

namespace torvale {

std::string BudgetExceeded::text() const {
    return fmt::format("length limit exceeded (limit {} bytes)", limit);
}

Result<> ByteBudget::spend(uint64_t bytes) {
    if (bytes <= left()) {
        spent_ += bytes;
        return {};
    }
    uint64_t attempted;
    if (__builtin_add_overflow(spent_, bytes, &attempted)) attempted = UINT64_MAX;
    return fail({ErrorKind::InvalidData, std::make_shared<BudgetExceeded>(limit_, attempted)});
}

}  // namespace torvale
