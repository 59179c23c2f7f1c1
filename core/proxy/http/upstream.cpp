#include "proxy/http/upstream.h"

#include <algorithm>

#include "async/race.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kLongestIdle = 90s;
constexpr size_t kMostIdle = 100;

// An idle server has nothing to say. If there is something to read it is its end, or nonsense.
Task<bool> is_silent(StreamReader* reader) {
    if (!reader->buffered().empty()) co_return false;
    const auto read = co_await race(reader->more(), Task<>(std::monostate()));
    co_return read.index() == 1;
}

}  // namespace

Task<std::unique_ptr<HttpUpstream>> HttpUpstreams::take(Key key) {
    prune();
    auto entry = idle_.extract(key);
    if (!entry || !co_await is_silent(&entry.mapped()->reader)) co_return nullptr;
    co_return std::move(entry.mapped());
}

void HttpUpstreams::give_back(Key key, std::unique_ptr<HttpUpstream> upstream) {
    upstream->idle_since = Clock::now();
    idle_[std::move(key)] = std::move(upstream);
    if (idle_.size() <= kMostIdle) return;
    idle_.erase(std::ranges::min_element(
        idle_, {}, [](const auto& entry) { return entry.second->idle_since; }));
}

void HttpUpstreams::prune() {
    const auto now = Clock::now();
    std::erase_if(
        idle_, [&](const auto& entry) { return now - entry.second->idle_since >= kLongestIdle; });
}

Task<> HttpUpstreams::sweep() {
    for (;;) {
        prune();
        auto next = Clock::now() + kLongestIdle;
        for (const auto& [key, upstream] : idle_)
            next = std::min(next, upstream->idle_since + kLongestIdle);
        co_await sleep(next - Clock::now());
    }
}

}  // namespace torvale
