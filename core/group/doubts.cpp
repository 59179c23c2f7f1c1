#include "group/doubts.h"

#include <algorithm>
#include <utility>

namespace torvale {
namespace {

using namespace std::chrono_literals;

// How soon somebody has to answer. What gets through later was lost before, and sent again.
constexpr auto kInTime = 3s;
constexpr auto kSoon = 1s;  // after something has failed at once

constexpr auto kQuick = 1s;  // an answer that took longer may have waited for the network
constexpr auto kStep = 100ms;
constexpr size_t kMostHeld = 1024;
constexpr size_t kMostAnswers = 300;  // half a minute of them, one for each step

}  // namespace

bool Doubts::is_from_silence(Clock::time_point began) const {
    return silent_until_ && began + kStep < *silent_until_;
}

void Doubts::failed(Clock::time_point began, Clock::time_point ended, Count count) {
    judge({began, std::min<Clock::time_point>(began + kInTime, ended + kSoon), std::move(count)});
}

void Doubts::kept_silent(Clock::time_point began, Count count) {
    judge({began, Clock::now() + kInTime, std::move(count)});
}

void Doubts::judge(Held failure) {
    if (is_from_silence(failure.began)) return;
    const auto answer = std::ranges::lower_bound(answers_, failure.began);
    if (answer != answers_.end() && *answer < failure.until)
        failure.count();
    else if (failure.until <= Clock::now())
        is_silent_ = true;
    else if (held_.size() < kMostHeld)
        held_.push_back(std::move(failure));
}

void Doubts::answered(Clock::duration elapsed) {
    const auto now = Clock::now();
    const auto is_late = [&](const Held& one) { return one.until <= now; };
    if (std::erase_if(held_, is_late) > 0) is_silent_ = true;
    if (std::exchange(is_silent_, false)) silent_until_ = elapsed < kQuick ? now - elapsed : now;
    if (answers_.size() > 1 && now - answers_[answers_.size() - 2] < kStep) answers_.pop_back();
    answers_.push_back(now);
    if (answers_.size() > kMostAnswers) answers_.pop_front();
    for (Held& one : std::exchange(held_, {}))
        if (!is_from_silence(one.began)) one.count();
}

}  // namespace torvale
