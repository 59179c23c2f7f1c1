#pragma once

#include <cstddef>
#include <new>
#include <utility>

namespace torvale {

// The free coroutine frames of one thread, in classes of 128 bytes. Frames come and go with every
// call of a coroutine, so this is what makes them cheap. Off under the sanitizers, which it would
// blind.
class FramePool {
  public:
    void* take(size_t size) {
        const size_t c = class_of(size);
        if (c == 0) return ::operator new(size);
        void* frame = free_[c];
        if (!frame) return ::operator new(c * kStep);
        free_[c] = *static_cast<void**>(frame);
        --count_[c];
        return frame;
    }

    void give_back(void* frame, size_t size) {
        const size_t c = class_of(size);
        if (c == 0 || count_[c] == kKept) return ::operator delete(frame);
        *static_cast<void**>(frame) = free_[c];
        free_[c] = frame;
        ++count_[c];
    }

    void clear() {
        for (size_t c = 0; c < kClasses; ++c)
            for (; free_[c]; --count_[c])
                ::operator delete(std::exchange(free_[c], *static_cast<void**>(free_[c])));
    }

  private:
    static constexpr size_t kStep = 128;
    static constexpr size_t kClasses = 33;  // class 0 stands for frames that are not kept
    static constexpr unsigned char kKept = 64;
    static constexpr bool kOn =
        !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer);

    static constexpr size_t class_of(size_t size) {
        return kOn && size <= kStep * (kClasses - 1) ? (size + kStep - 1) / kStep : 0;
    }

    void* free_[kClasses];
    unsigned char count_[kClasses];
};

inline thread_local constinit FramePool frame_pool{};

}  // namespace torvale
