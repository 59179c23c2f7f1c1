#include "async/event.h"

#include <utility>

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
    if (event_.set_) return false;
    waiting_->place = event_.waiting_.insert(event_.waiting_.end(), waiting_);
    return true;
}

Event::Wait::~Wait() {
    if (!waiting_) return;
    waiting_->wait = nullptr;
    std::lock_guard lock(event_.mutex_);
    if (!event_.set_) event_.waiting_.erase(waiting_->place);
}

void Token::cancel(State& state) {
    state.cancelled.set();
    std::vector<std::weak_ptr<State>> children;
    {
        std::lock_guard lock(state.mutex);
        children.swap(state.children);
    }
    for (auto& weak : children)
        if (auto child = weak.lock()) cancel(*child);
}

Task<> Token::wait(std::shared_ptr<State> state) {
    co_await state->cancelled.wait();
}

Token Token::child() const {
    Token child;
    {
        std::lock_guard lock(state_->mutex);
        auto& children = state_->children;
        if (children.size() >= state_->prune_at) {
            std::erase_if(children, [](const auto& weak) { return weak.expired(); });
            state_->prune_at = 64 + 2 * children.size();
        }
        children.push_back(child.state_);
    }
    if (is_cancelled()) child.cancel();
    return child;
}

}  // namespace torvale
