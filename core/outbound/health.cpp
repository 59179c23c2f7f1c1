#include "outbound/health.h"

#include <algorithm>
#include <utility>

#include "base/clock.h"

namespace torvale {
namespace {

constexpr size_t kHistory = 10;
constexpr size_t kUrls = 16;

std::vector<DelayRecord> list_of(const std::deque<DelayRecord>& history) {
    return {history.begin(), history.end()};
}

}  // namespace

void Health::Tests::add(std::optional<std::chrono::milliseconds> delay) {
    if (history.size() == kHistory) history.pop_front();
    history.push_back({Clock::wall(), delay.value_or(std::chrono::milliseconds(0))});
    if (delay)
        failing_since.reset();
    else if (!failing_since)
        failing_since = Clock::now();
}

void Health::record(const std::string& url, std::optional<Measured> result, bool remember) {
    const auto delay = result ? std::optional(result->delay) : std::nullopt;
    all_.add(delay);
    if (delay) answered_ = Clock::now();

    const auto known = std::ranges::find(recent_, url);
    if (known != recent_.end()) {
        recent_.erase(known);
        if (remember) recent_.push_back(url);
    } else if (remember && !by_url_.contains(url)) {
        if (recent_.size() == kUrls) {
            by_url_.erase(recent_.front());
            recent_.pop_front();
        }
        recent_.push_back(url);
    }
    by_url_[url].add(result && result->accepted ? delay : std::nullopt);
}

const Health::Tests& Health::tests_of(const std::string& url) const {
    const auto found = by_url_.find(url);
    return found == by_url_.end() ? all_ : found->second;
}

uint32_t Health::last_delay(const std::string& url) const {
    const auto found = by_url_.find(url);
    if (found == by_url_.end() || found->second.failing_since) return kNoDelay;
    return uint32_t(found->second.history.back().delay.count());
}

std::optional<double> Health::usual_delay(const std::string& url) const {
    const auto found = by_url_.find(url);
    if (found == by_url_.end()) return {};
    std::vector<int64_t> delays;
    for (const DelayRecord& record : found->second.history)
        if (record.delay.count()) delays.push_back(record.delay.count());
    if (delays.empty()) return {};
    std::ranges::sort(delays);
    const size_t middle = delays.size() / 2;
    return double(delays.size() % 2 ? delays[middle] : (delays[middle - 1] + delays[middle]) / 2);
}

void Health::show(ProxyState& state) const {
    state.alive = !all_.failing_since;
    state.history = list_of(all_.history);
    for (const auto& [url, one] : by_url_)
        state.extra.push_back({url, !one.failing_since, list_of(one.history)});
}

}  // namespace torvale
