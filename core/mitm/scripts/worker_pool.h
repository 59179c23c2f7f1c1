#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "async/root_task.h"
#include "async/sync.h"
#include "async/task.h"
#include "mitm/rules/section.h"
#include "mitm/scripts/worker.h"

namespace torvale::mitm {

// Bounds how many workers there are and what memory they may take, and keeps those that have
// nothing to do for some minutes. It belongs to the main loop.
class WorkerPool : public std::enable_shared_from_this<WorkerPool> {
  public:
    // Each has slots of its own: a script that waits for a server must not keep away the DNS script
    // that its request needs.
    enum class Use : uint8_t { Scripts, Jq, Rules, Dns, Checks };

    explicit WorkerPool(const Limits& limits) { set_limits(limits); }

    void set_limits(const Limits& limits);  // for whoever comes from now on
    void end_idle();

    struct Usage {
        size_t taken = 0;
        size_t most = 0;
        uint64_t memory = 0;  // that is set aside for each of them
    };
    Usage usage(Use use) const;

    // A place for one worker, first come first served. It is free again once the worker is, or has
    // really ended.
    class Lease {
      public:
        Lease(std::shared_ptr<WorkerPool> pool, Use use) : pool_(std::move(pool)), use_(use) {}
        Lease(Lease&&) = default;
        ~Lease();

        Task<Result<Worker*>> start();
        void has_finished() { has_finished_ = true; }  // and can do something else

      private:
        std::shared_ptr<WorkerPool> pool_;  // null: it was moved away
        Use use_;
        std::unique_ptr<Worker> worker_;
        bool has_finished_ = false;
    };
    static Task<Lease> take(std::shared_ptr<WorkerPool> pool, Use use);

  private:
    struct Slots {
        size_t most = 0;
        size_t taken = 0;
        WaitList freed;
    };

    void give_back(Use use);
    std::vector<std::unique_ptr<Worker>>& idle(Use use) { return idle_[use == Use::Jq]; }
    void keep(std::unique_ptr<Worker> worker, Use use);
    static RootTask end_unused(std::weak_ptr<WorkerPool> pool);

    // JSON takes more room as values than a script needs for it as a text.
    uint64_t memory_for(Use use) const { return use == Use::Jq ? jq_memory_ : memory_; }

    std::array<Slots, 5> slots_;
    uint64_t memory_ = 0;  // of each worker
    uint64_t jq_memory_ = 0;
    std::array<std::vector<std::unique_ptr<Worker>>, 2> idle_;  // the second for jq
    std::chrono::seconds utc_offset_{0};                        // of the workers' time zone
    bool has_started_any_ = false;                              // since somebody last looked
    bool is_watched_ = false;
};

}  // namespace torvale::mitm
