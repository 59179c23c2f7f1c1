#pragma once

#include <unistd.h>

#include <utility>

namespace torvale {

// A descriptor that closes with its owner. What a loop has to watch is an `Fd`.
class OwnedFd {
  public:
    OwnedFd() = default;  // none
    explicit OwnedFd(int descriptor) : descriptor_(descriptor) {}
    OwnedFd(OwnedFd&& other) noexcept : descriptor_(other.release()) {}
    OwnedFd& operator=(OwnedFd&& other) noexcept {
        std::swap(descriptor_, other.descriptor_);
        return *this;
    }
    ~OwnedFd() {
        if (descriptor_ >= 0) close(descriptor_);
    }

    explicit operator bool() const { return descriptor_ >= 0; }
    int get() const { return descriptor_; }
    int release() { return std::exchange(descriptor_, -1); }

  private:
    int descriptor_ = -1;
};

}  // namespace torvale
