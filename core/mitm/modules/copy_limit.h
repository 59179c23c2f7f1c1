#pragma once

#include <cstddef>

namespace torvale::mitm {

// How much copies may add to a module: small texts could name long ones again and again.
class CopyLimit {
  public:
    bool take(size_t size) {  // false: there isn't enough left
        if (size > left_) return false;
        left_ -= size;
        return true;
    }

  private:
    size_t left_ = 32 << 20;
};

}  // namespace torvale::mitm
