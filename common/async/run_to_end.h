#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "async/event.h"
#include "async/task_scope.h"
#include "base/error.h"

namespace torvale {

namespace detail {

template <class T>
struct Finishing {
    Event done;
    std::optional<Result<T>> result;
};

template <class T>
Task<> finish(std::shared_ptr<const void>, std::shared_ptr<Finishing<T>> finishing,
              Task<Result<T>> task) {
    struct Done {
        Finishing<T>& finishing;
        ~Done() { finishing.done.set(); }
    } done{*finishing};
    finishing->result = co_await std::move(task);
}

}  // namespace detail

// Runs a change of an object, which lives as long, to its end, also when nobody waits for it any
// more.
template <class T>
Task<Result<T>> run_to_end(std::shared_ptr<const void> object, TaskScope scope,
                           Task<Result<T>> task) {
    const auto finishing = std::make_shared<detail::Finishing<T>>();
    if (scope.spawn(detail::finish(std::move(object), finishing, std::move(task))))
        co_await finishing->done.wait();
    if (!finishing->result) co_return fail(ErrorKind::Other, "engine task aborted");
    co_return std::move(*finishing->result);
}

}  // namespace torvale
