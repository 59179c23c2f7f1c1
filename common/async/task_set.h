#pragma once

#include <deque>
#include <iterator>
#include <list>
#include <utility>

#include "async/race.h"
#include "async/task.h"

namespace torvale {

// Tasks that run side by side inside one coroutine, which takes their results as they come. Those
// that are still running when the set goes are dropped.
template <class T>
class TaskSet {
  public:
    // Runs the task up to its first wait. Tasks are numbered from 0 in this order.
    void start(Task<T> task) {
        Entry& entry = entries_.emplace_back(*this, started_++, std::move(task));
        entry.place = std::prev(entries_.end());
        entry.branch.start();
    }

    bool is_owed() const { return !entries_.empty(); }  // a result

    // The next task to finish, in the order of finishing: its number and its result. At least one
    // must still be owed.
    Task<std::pair<size_t, T>> next() {
        if (finished_.empty()) co_await Wait{*this};
        Entry& entry = *finished_.front();
        finished_.pop_front();
        std::pair<size_t, T> result(entry.number, entry.outcome.take());
        entries_.erase(entry.place);
        co_return result;
    }

  private:
    struct Entry {
        Entry(TaskSet& set, size_t n, Task<T> task)
            : number(n), branch(run(&set, this, std::move(task))) {}

        size_t number;
        detail::Outcome<T> outcome;
        detail::Branch branch;
        std::list<Entry>::iterator place;
    };

    static detail::Branch run(TaskSet* set, Entry* entry, Task<T> task) {
        try {
            entry->outcome.value.emplace(co_await std::move(task));
        } catch (...) {
            entry->outcome.exception = std::current_exception();
        }
        set->finished_.push_back(entry);
    }

    struct Wait {
        TaskSet& set;

        ~Wait() { set.call_back(std::noop_coroutine()); }
        bool await_ready() { return false; }
        void await_suspend(std::coroutine_handle<> waiting) { set.call_back(waiting); }
        void await_resume() {}
    };

    void call_back(std::coroutine_handle<> waiting) {
        for (Entry& entry : entries_)
            entry.branch.coroutine.promise().awaiter = waiting;
    }

    size_t started_ = 0;
    std::deque<Entry*> finished_;
    std::list<Entry> entries_;  // dropped first
};

}  // namespace torvale
