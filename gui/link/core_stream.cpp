/*
 * Turns the events of one subscription into frames and paces the core with credit. `next`
 * subscribes when there is no number yet, otherwise it takes from the queue, and a resync sends it
 * back to subscribing.
 */
#include "link/core_stream.h"

#include <chrono>

#include "ipc/message.h"

namespace torvale {
namespace {

constexpr uint64_t kWindow = 4;  // events that the core may send ahead
constexpr uint64_t kRefill = 2;
constexpr auto kPauseBeforeAnew = std::chrono::milliseconds(50);

}  // namespace

Task<Result<CoreSubscription::Frame>> CoreSubscription::next() {
    for (;;) {
        if (!number_) co_return co_await subscribe();
        while (events_.empty()) {
            // Looked at only when the queue is empty, so events that came before the end are still
            // handed out.
            if (core_->reason_) co_return fail(*core_->reason_);
            co_await arrived_.wait();
        }
        ipc::Event event = std::move(events_.front());
        events_.pop_front();
        if (event.resync) {
            request_->stay_open(false);  // the core has ended it
            leave();
            is_anew_ = true;
            continue;
        }
        // Counts events, not items: five taken events give back 2 and 2, and one stays uncounted
        // until the next.
        if (++taken_ >= kRefill)
            core_->notify(ipc::kCredit,
                          json::write(ipc::CreditParams{number_, std::exchange(taken_, 0)}));
        co_return Frame{.items = std::move(event.data).value_or(std::vector<json::Raw>())};
    }
}

Task<Result<CoreSubscription::Frame>> CoreSubscription::subscribe() {
    if (is_anew_) co_await sleep(kPauseBeforeAnew);
    request_.emplace(core_, method_);
    const std::string answer = CO_TRY(co_await request_->answer(json::Raw{params_}, kCallLimit));
    // Set before the answer is read, so that the core is told to cancel even if the answer is
    // unreadable.
    request_->stay_open(true);
    auto opened = json::read<ipc::Subscription>(answer);
    if (!opened) co_return fail(unreadable(method_, opened.error()));
    number_ = opened->sub;
    // The subscription was opened with credit 0, so it must be entered here before the first
    // credit lets events come.
    core_->subscriptions_[number_] = this;
    core_->notify(ipc::kCredit, json::write(ipc::CreditParams{number_, kWindow}));
    co_return Frame{.snapshot = std::move(opened->snapshot),
                    .is_anew = std::exchange(is_anew_, false)};
}

void CoreSubscription::leave() {
    if (number_) core_->subscriptions_.erase(std::exchange(number_, 0));
    request_.reset();
    events_.clear();
    taken_ = 0;
}

}  // namespace torvale
