/*
 * Keeps short messages in two lists, those waiting and those shown, and moves them from one to the
 * other as time and room allow. add() queues or refreshes, advance() does what depends on the
 * time, and due() tells when to advance again, from times that advance() has filled in. A message
 * that leaves stays in the shown list with `leaves` set, until remove() is called with its id.
 */
#include "kit/floating/banner_queue.h"

#include <algorithm>
#include <limits>

namespace torvale {
namespace {

constexpr double kLeast = 3.15;  // seconds until one has to make room for others
constexpr size_t kMostWaiting = 8;

bool is_error(const Banner& banner) {
    return banner.level == BannerLevel::error;
}

bool gives_way(const Banner& banner) {
    return !banner.on_tap;
}

}  // namespace

double Banner::seconds() const {
    const double seconds = level == BannerLevel::error ? 6 : level == BannerLevel::warning ? 5 : 3;
    return on_tap ? std::max(seconds, 6.0) : seconds;
}

void BannerQueue::add(Banner banner) {
    if (banner.text.empty()) return;
    const auto repeats = [&](const Banner& other) {
        return !other.leaves && other.repeats(banner);
    };
    if (const auto same = std::ranges::find_if(shown_, repeats); same != shown_.end()) {
        same->on_tap = std::move(banner.on_tap);
        // A negative time makes the next advance() count afresh, so a repeated message stays as
        // long as a new one.
        same->since = -1;
        return;
    }
    if (std::ranges::any_of(waiting_, repeats)) return;
    banner.id = ++last_id_;
    waiting_.push_back(std::move(banner));
    if (waiting_.size() <= kMostWaiting) return;
    // The oldest that isn't an error goes, and that can be the new one: an info that joins eight
    // waiting errors is dropped itself. Of nine errors, the first goes.
    const auto oldest = std::ranges::find_if_not(waiting_, is_error);
    waiting_.erase(oldest == waiting_.end() ? waiting_.begin() : oldest);
}

void BannerQueue::dismiss(size_t id) {
    for (Banner& banner : shown_)
        banner.leaves |= banner.id == id;
}

void BannerQueue::remove(size_t id) {
    std::erase_if(shown_, [&](const Banner& banner) { return banner.id == id; });
}

void BannerQueue::hold(bool held) {
    held_ = held;
    // Done when the hold begins and when it ends, so each has its full time again afterwards.
    for (Banner& banner : shown_)
        banner.since = -1;
}

void BannerQueue::advance(double now, size_t room) {
    if (held_) return;
    for (Banner& banner : shown_) {
        if (banner.since < 0) banner.since = now;
        banner.leaves |= banner.is_over() || now >= banner.since + banner.seconds();
    }
    std::erase_if(waiting_, &Banner::is_over);
    while (!waiting_.empty()) {
        const auto stays = [](const Banner& banner) { return !banner.leaves; };
        if (size_t(std::ranges::count_if(shown_, stays)) >= room) {
            const auto oldest = std::find_if(shown_.rbegin(), shown_.rend(), stays);
            // An error without `on_tap`, shown at 10 s, gives way from 13.15 s instead of staying
            // until 16 s.
            if (!gives_way(*oldest) || now < oldest->since + kLeast) return;
            oldest->leaves = true;
        }
        if (room == 1 && !shown_.empty()) return;  // first it has to be gone
        auto next = std::ranges::find_if(waiting_, is_error);
        if (next == waiting_.end()) next = waiting_.begin();
        next->since = now;
        shown_.insert(shown_.begin(), std::move(*next));
        waiting_.erase(next);
    }
}

double BannerQueue::due() const {
    double due = std::numeric_limits<double>::infinity();
    for (const Banner& banner : shown_) {
        if (banner.leaves || held_) continue;
        const bool crowded = !waiting_.empty() && gives_way(banner);
        // A crowded info is still due after its own 3 s, as they end before the 3.15 s.
        due = std::min(
            due, banner.since + (crowded ? std::min(kLeast, banner.seconds()) : banner.seconds()));
    }
    return due;
}

}  // namespace torvale
