/*
 * Runs a task inside a branch that reports the std::exception it throws; the old branch is
 * destroyed before the new one is made.
 */
#include "async/task_slot.h"

#include <exception>
#include <string>
#include <utility>

#include "base/fault.h"

namespace torvale {
namespace {

detail::Branch run(Task<> task) {
    try {
        co_await std::move(task);
    } catch (const std::exception& e) {
        report_fault(std::string("a task failed: ") + e.what());
    }
}

}  // namespace

void TaskSlot::start(Task<> task) {
    drop();
    running_.reset(new detail::Branch(run(std::move(task))));
    running_->start();
}

}  // namespace torvale
