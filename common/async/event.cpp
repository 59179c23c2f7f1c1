/*
 * Wakes waiters across threads and passes cancellation down a tree of tokens. Event::set marks the
 * event and posts to each waiter's loop, where the waiter is queued if it still exists. A Waiting
 * record is shared by the list and the posted function, so it may outlive its Wait.
 */
#include "async/event.h"

#include <utility>
#include <vector>

namespace torvale {

void Event::set() {
    // Posts under the lock: while a waiter is on the list, its loop can't go away.
    std::lock_guard lock(mutex_);
    if (set_) return;
    set_ = true;
    for (auto& waiting : waiting_)
        waiting->loop->post([waiting] {
            if (waiting->wait) Loop::here().wake(*waiting->wait);
        });
    waiting_.clear();
}

bool Event::Wait::await_suspend(std::coroutine_handle<> waiting) {
    coroutine = waiting;
    waiting_ = std::make_shared<Waiting>(&Loop::here(), this);
    std::lock_guard lock(event_.mutex_);
    // Asked again under the lock: set may have come after await_ready, and it would not see a
    // waiter added now.
    if (event_.set_) return false;
    waiting_->place = event_.waiting_.insert(event_.waiting_.end(), waiting_);
    return true;
}

Event::Wait::~Wait() {
    if (!waiting_) return;
    waiting_->wait = nullptr;
    std::lock_guard lock(event_.mutex_);
    // Once set, the list is cleared and the place is no longer valid.
    if (!event_.set_) event_.waiting_.erase(waiting_->place);
}

Token::State::~State() {
    if (!parent) return;
    std::lock_guard lock(parent->mutex);
    parent->children.erase(place);
}

void Token::cancel(State& state) {
    state.cancelled.set();
    std::vector<std::shared_ptr<State>> children;  // but those that are going just now
    {
        // The copies are dropped after this block: the last one runs ~State, which takes this same
        // mutex.
        std::lock_guard lock(state.mutex);
        for (State* child : state.children)
            if (auto alive = child->weak_from_this().lock()) children.push_back(std::move(alive));
    }
    for (const auto& child : children)
        cancel(*child);
}

Task<> Token::wait(std::shared_ptr<State> state) {
    co_await state->cancelled.wait();
}

Token Token::child() const {
    Token child;
    {
        std::lock_guard lock(state_->mutex);
        auto& children = state_->children;
        child.state_->place = children.insert(children.end(), child.state_.get());
        child.state_->parent = state_;
    }
    // Cancelling sets the event before it reads the children, so a child added too late for that
    // sees it here.
    if (is_cancelled()) child.cancel();
    return child;
}

}  // namespace torvale
