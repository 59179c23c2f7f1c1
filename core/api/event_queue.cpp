#include "api/event_queue.h"

#include <utility>

namespace torvale {

void EventQueue::push(std::string json) {
    if (is_closed_ || has_overflowed_) return;
    const bool is_full = items_.size() >= capacity_;
    switch (overflow_) {
        case ipc::StreamClass::Latest:
            items_.clear();
            break;
        case ipc::StreamClass::DropOldest:
            if (is_full) {
                items_.pop_front();
                ++lost_;
            }
            break;
        case ipc::StreamClass::Resync:
            if (is_full) {
                items_.clear();
                has_overflowed_ = true;
            }
            break;
    }
    if (!has_overflowed_) items_.push_back(std::move(json));
    changed_.wake_all();
}

void EventQueue::close() {
    is_closed_ = true;
    changed_.wake_all();
}

std::optional<rpc::ItemStream::Next> EventQueue::take() {
    if (has_overflowed_) {
        if (std::exchange(has_told_, true)) return rpc::End{};
        return rpc::Resync{};
    }
    if (!items_.empty()) {
        rpc::Item item{std::move(items_.front()), std::exchange(lost_, 0)};
        items_.pop_front();
        return item;
    }
    if (is_closed_) return rpc::End{};
    return {};
}

Task<> EventQueue::wait() {
    while (items_.empty() && !has_overflowed_ && !is_closed_)
        co_await changed_.wait();
}

}  // namespace torvale
