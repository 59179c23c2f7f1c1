#include "mitm/scripts/worker_pool.h"

#include <algorithm>
#include <chrono>

#include "base/clock.h"
#include "platform/machine.h"

namespace torvale::mitm {
namespace {

constexpr size_t kChecksAtOnce = 2;
constexpr uint64_t kJqPerByte = 25;  // of a body
constexpr auto kIdleTime = std::chrono::minutes(2);

RootTask end(std::unique_ptr<Worker> worker, std::shared_ptr<void> afterwards) {
    co_await worker->end();
    worker.reset();
    afterwards.reset();
}

}  // namespace

void WorkerPool::set_limits(const Limits& limits) {
    for (Slots& slots : slots_) {
        slots.most = size_t(limits.script_concurrency);
        slots.freed.wake_all();
    }
    slots_[size_t(Use::Checks)].most = kChecksAtOnce;
    const auto memory =
        uint64_t(std::max<int64_t>(limits.script_memory / limits.script_concurrency, 1));
    const uint64_t jq_memory = std::max(memory, kJqPerByte * uint64_t(limits.max_body_size));
    const bool is_new = memory_ != memory || jq_memory_ != jq_memory;
    memory_ = memory;
    jq_memory_ = jq_memory;
    if (is_new) end_idle();
}

WorkerPool::Usage WorkerPool::usage(Use use) const {
    const Slots& slots = slots_[size_t(use)];
    return {slots.taken, slots.most, memory_};
}

void WorkerPool::end_idle() {
    for (auto& workers : std::exchange(idle_, {}))
        for (std::unique_ptr<Worker>& worker : workers)
            Loop::here().post(end(std::move(worker), nullptr));
}

Task<WorkerPool::Lease> WorkerPool::take(std::shared_ptr<WorkerPool> pool, Use use) {
    Slots& slots = pool->slots_[size_t(use)];
    while (slots.taken >= slots.most)
        co_await slots.freed.wait();
    ++slots.taken;
    co_return Lease(pool, use);
}

void WorkerPool::give_back(Use use) {
    --slots_[size_t(use)].taken;
    slots_[size_t(use)].freed.wake_one();
}

void WorkerPool::keep(std::unique_ptr<Worker> worker, Use use) {
    idle(use).push_back(std::move(worker));
    if (!std::exchange(is_watched_, true)) Loop::here().post(end_unused(weak_from_this()));
}

RootTask WorkerPool::end_unused(std::weak_ptr<WorkerPool> weak) {
    for (;;) {
        co_await sleep(kIdleTime);
        const auto pool = weak.lock();
        if (!pool) co_return;
        if (std::exchange(pool->has_started_any_, false)) continue;
        pool->end_idle();
        pool->is_watched_ = false;
        co_return;
    }
}

Task<Result<Worker*>> WorkerPool::Lease::start() {
    pool_->has_started_any_ = true;
    const auto utc_offset = local_utc_offset(Clock::wall());
    if (std::exchange(pool_->utc_offset_, utc_offset) != utc_offset) pool_->end_idle();
    while (!pool_->idle(use_).empty()) {
        worker_ = std::move(pool_->idle(use_).back());
        pool_->idle(use_).pop_back();
        if (co_await worker_->is_ready()) co_return worker_.get();
        Loop::here().post(end(std::move(worker_), nullptr));
    }
    worker_ = CO_TRY(Worker::start(pool_->memory_for(use_)));
    if (!co_await worker_->is_ready())
        co_return fail(ErrorKind::Other, "the process for scripts has ended");
    co_return worker_.get();
}

WorkerPool::Lease::~Lease() {
    if (!pool_) return;
    WorkerPool& pool = *pool_;
    // Goes with the last who holds it.
    const std::shared_ptr<void> slot(nullptr,
                                     [pool = pool_, use = use_](void*) { pool->give_back(use); });
    if (!worker_) return;
    if (has_finished_ && worker_->memory == pool.memory_for(use_))
        pool.keep(std::move(worker_), use_);
    else
        Loop::here().post(end(std::move(worker_), slot));
}

}  // namespace torvale::mitm
