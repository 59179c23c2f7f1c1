#include "proxy/mieru/drain.h"

#include <algorithm>

#include "async/race.h"
#include "base/random.h"
#include "proxy/mieru/padding.h"

namespace torvale::mieru {
namespace {

Task<> discard(Stream* connection, uint64_t count) {
    for (uint64_t total = 0; total < count;) {
        const auto data = co_await connection->read();
        if (!data || data->empty()) co_return;
        total += data->size();
        co_await Yield{};
    }
}

}  // namespace

Task<> drain(Stream* connection, size_t unread) {
    // Each process has its own habits, so that one can't be known by those of another.
    static const uint64_t habit = random_below(uint64_t{1} << 31);
    RandomStock random;
    const uint64_t most = uint64_t{4096} << habit % 4;
    const std::chrono::milliseconds time(1000 + random.skewed_up_to(8999) + habit % 50'000);
    const uint64_t count = std::min(random.skewed_up_to(most - 255) + habit % 256, most);
    if (count > unread) (void)co_await timeout(time, discard(connection, count - unread));
}

}  // namespace torvale::mieru
