#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "async/permits.h"
#include "async/race.h"
#include "async/runtime.h"
#include "base/address.h"

namespace torvale {

// Where nothing tells who a client is, the keys of all users are tried on what he begins with.
// Strangers could take all of the time with that, so they get a share of it; whoever comes from
// where a user has logged in before is always heard. All listeners have one. For the main loop.
class KeyTrials {
  public:
    // A user has logged in from there.
    void remember(const IpAddress& from) {
        if (known_.empty()) known_.resize(kRemembered);
        known_[place_of(from)] = from;
    }

    // Datagrams are judged where they come in. Whether one may be: it is to be paid for then.
    bool admits(const IpAddress& from) {
        const auto now = Clock::now();
        const std::chrono::duration<double> passed =
            std::min<Clock::duration>(now - refilled_, std::chrono::seconds(1));
        left_ = std::min(left_ + int64_t(kEachSecond * passed.count()), kAtOnce);
        refilled_ = now;
        return left_ > 0 || knows(from);
    }
    void spend(size_t keys, size_t bytes = 0) {
        left_ = std::max(left_ - int64_t(cost_of(keys, bytes)), -kEachSecond);
    }

    // Streams can wait. `search` tries that many keys on that many bytes and owns all that it
    // needs, as long searches run on other threads. Where too many wait for longer than all users
    // do who come back at once, it isn't called, and nobody is found.
    template <class F, class Found = std::invoke_result_t<F&>>
    Task<Found> find(std::optional<IpAddress> from, size_t keys, size_t bytes, F search) {
        if (cost_of(keys, bytes) <= kMostHere) co_return search();
        auto place = places_.try_take();
        if (!place && !(from && knows(*from))) {
            auto freed = co_await race(places_.take(), sleep(kPatience));
            if (freed.index() == 1) co_return Found();
            place.emplace(std::get<0>(std::move(freed)));
        }
        const auto thread = co_await threads_.take();
        co_return co_await run_blocking(std::move(search));
    }

  private:
    static constexpr int64_t kEachSecond = 200'000;
    static constexpr int64_t kAtOnce = 10'000;  // they hold up everybody else
    static constexpr size_t kMostHere = 200;
    static constexpr size_t kMostWaiting = 48;
    static constexpr std::chrono::seconds kPatience{2};
    static constexpr size_t kRemembered = 16 * 1024;

    // In keys: reading so many bytes takes as long as one more.
    static size_t cost_of(size_t keys, size_t bytes) {
        constexpr size_t kBytes = 500;
        return keys * (1 + bytes / kBytes);
    }

    static size_t place_of(const IpAddress& from) {
        return std::hash<IpAddress>()(from) % kRemembered;
    }
    bool knows(const IpAddress& from) const {
        return !known_.empty() && known_[place_of(from)] == from;
    }

    int64_t left_ = kAtOnce;
    Clock::time_point refilled_ = Clock::now();
    Permits places_{kMostWaiting};
    Permits threads_{2};
    std::vector<IpAddress> known_;  // by their hash
};

}  // namespace torvale
