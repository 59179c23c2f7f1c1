#include "outbound/health.h"

#include <algorithm>
#include <utility>

#include "base/clock.h"

namespace torvale {
namespace {

constexpr size_t kHistory = 10;
constexpr size_t kUrls = 16;

void add(std::deque<DelayRecord>& history, std::chrono::milliseconds delay) {
    if (history.size() == kHistory) history.pop_front();
    history.push_back({Clock::wall(), delay});
}

// By the last test; what was never tested counts as working.
bool has_worked(const std::deque<DelayRecord>& history) {
    return history.empty() || history.back().delay.count() > 0;
}

std::vector<DelayRecord> list_of(const std::deque<DelayRecord>& history) {
    return {history.begin(), history.end()};
}

}  // namespace

void Health::record(const std::string& url, std::optional<Measured> result, bool remember) {
    const std::chrono::milliseconds failed{0};
    if (result) is_alive_ = true;
    add(history_, result ? result->delay : failed);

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
    ForUrl& one = by_url_[url];
    const bool is_accepted = result && result->accepted;
    add(one.history, is_accepted ? result->delay : failed);
    if (result) {
        one.is_alive = is_accepted;
        one.delay = is_accepted ? uint32_t(result->delay.count()) : kNoDelay;
        ++version_;
    }
}

void Health::confirm_failure(const std::string& url) {
    if (!has_worked(history_)) is_alive_ = false;
    const auto found = by_url_.find(url);
    if (found == by_url_.end() || has_worked(found->second.history)) return;
    found->second.is_alive = false;
    found->second.delay = kNoDelay;
    ++version_;
}

bool Health::is_alive(const std::string& url) const {
    const auto found = by_url_.find(url);
    return found == by_url_.end() ? is_alive_ : found->second.is_alive;
}

uint32_t Health::last_delay(const std::string& url) const {
    const auto found = by_url_.find(url);
    return found == by_url_.end() ? kNoDelay : found->second.delay;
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
    state.alive = has_worked(history_);
    state.history = list_of(history_);
    for (const auto& [url, one] : by_url_)
        state.extra.push_back({url, has_worked(one.history), list_of(one.history)});
}

}  // namespace torvale
