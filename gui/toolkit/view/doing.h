#pragma once

#include "cells/cell.h"

namespace torvale {

class Box;

// What a box does now. Whatever it reads there, it does again when that changes: all but `input`.
enum class Phase { none, build, layout, paint, input };
struct Doing {
    Box* box = nullptr;
    Phase phase = Phase::none;
};

inline Doing doing;

class Now {  // a box does this for as long as it lives
  public:
    Now(Box* box, Phase phase);
    ~Now() { doing = outer_; }

  private:
    Doing outer_ = doing;
    ReadingAs reader_;
};

}  // namespace torvale
