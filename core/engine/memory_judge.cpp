#include "engine/memory_judge.h"

#include <algorithm>
#include <utility>

namespace torvale {

using namespace std::chrono_literals;

constexpr uint64_t kMiB = 1 << 20;
constexpr Clock::duration kClose = 100ms;
constexpr Clock::duration kFar = 10s;

std::optional<bool> MemoryJudge::is_within(uint64_t margins, const MemorySample& sample) const {
    uint64_t left = 0, margin = settings_.margin;
    if (settings_.limit) {
        if (!sample.usage) return {};
        left = settings_.limit - std::min(*sample.usage, settings_.limit);
        margin = std::min(margin ? margin : 5 * kMiB, settings_.limit);
    } else {
        if (!sample.available) return {};
        left = *sample.available;
        if (!margin) margin = std::clamp(sample.usage.value_or(0) / 4, 32 * kMiB, 128 * kMiB);
    }
    return margin > UINT64_MAX / margins || left <= margin * margins;
}

PressureLevel MemoryJudge::next_level(const MemorySample& sample) const {
    const auto is_short = is_within(1, sample);
    if (!is_short) return level_;
    const bool is_near = *is_within(2, sample);
    if (level_ == PressureLevel::Triggered)
        return is_near ? PressureLevel::Triggered : PressureLevel::Normal;
    if (*is_short) return PressureLevel::Triggered;
    return is_near ? PressureLevel::Armed : PressureLevel::Normal;
}

void MemoryJudge::choose_interval(Clock::time_point now) {
    if (level_ != PressureLevel::Normal) {
        interval_ = kClose;
        return;
    }
    if (anchor_ && now - anchor_->at > 10s) anchor_.reset();
    if (anchor_)
        interval_ = kClose;
    else
        interval_ = interval_ == 0s ? kFar : std::min(2 * interval_, kFar);
}

bool MemoryJudge::grows_too_fast(const MemorySample& sample, Clock::time_point now) const {
    if (!settings_.limit || !sample.usage || !anchor_) return false;
    const Clock::duration elapsed = now - anchor_->at;
    if (elapsed < 50ms || *sample.usage <= anchor_->usage || *sample.usage >= settings_.limit)
        return false;
    const double growth = double(*sample.usage - anchor_->usage) / double(elapsed.count());
    const Clock::duration horizon = std::min<Clock::duration>(2 * interval_, 1s);
    return double(settings_.limit - *sample.usage) < growth * double(horizon.count());
}

bool MemoryJudge::have_many_ended(const MemorySample& sample, size_t connections,
                                  Clock::time_point now) {
    const size_t before = std::exchange(connections_, connections);
    if (!is_within(4, sample).value_or(false)) return false;
    if (before < connections + std::max<size_t>(before / 10, 16)) return false;
    if (last_release_ && now - *last_release_ < 1s) return false;
    last_release_ = now;
    return true;
}

MemoryJudge::Verdict MemoryJudge::judge(const MemorySample& sample, size_t connections,
                                        Clock::time_point now) {
    if (std::exchange(is_growth_expected_, false)) {
        anchor_.reset();
        if (sample.usage) anchor_ = {now, *sample.usage};
    }

    Verdict verdict;
    const PressureLevel before = std::exchange(level_, next_level(sample));
    choose_interval(now);
    if (level_ == PressureLevel::Triggered && before != level_) {
        verdict.trigger = Trigger::Threshold;
    } else if (grows_too_fast(sample, now)) {
        level_ = PressureLevel::Triggered;
        verdict.trigger = Trigger::Rate;
    }
    verdict.level = level_;
    verdict.has_changed = level_ != before;
    verdict.next = interval_;
    verdict.should_release = verdict.trigger || have_many_ended(sample, connections, now) ||
                             (verdict.has_changed && level_ == PressureLevel::Armed);
    return verdict;
}

}  // namespace torvale
