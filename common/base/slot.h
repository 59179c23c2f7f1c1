#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

namespace torvale {

// A shared value that is replaced while others use it: rules hold the slot, not the value, and so
// follow every update. Any thread may replace the value. Only one thread reads it, the main loop's,
// and does so without a lock.
template <class T>
class Slot {
  public:
    Slot() = default;
    explicit Slot(std::shared_ptr<const T> value) { replace(std::move(value)); }

    void replace(std::shared_ptr<const T> value) {
        std::lock_guard lock(mutex_);
        is_set_ = value != nullptr;
        next_ = std::move(value);
        replaced_.store(true, std::memory_order_release);
    }
    bool is_set() const {
        std::lock_guard lock(mutex_);
        return is_set_;
    }

    // For the reading thread. Null before the first value; the value stays alive at least until the
    // next call.
    const T* get() const { return share().get(); }

    const std::shared_ptr<const T>& share() const {
        if (replaced_.load(std::memory_order_acquire)) [[unlikely]] {
            std::lock_guard lock(mutex_);
            current_ = std::move(next_);
            replaced_.store(false, std::memory_order_relaxed);
        }
        return current_;
    }

  private:
    mutable std::mutex mutex_;
    mutable std::atomic<bool> replaced_ = false;
    mutable std::shared_ptr<const T> next_;
    mutable std::shared_ptr<const T> current_;
    bool is_set_ = false;
};

}  // namespace torvale
