#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <utility>

namespace torvale {

class Box;

// What a box does now. Whatever it reads there, it does again when that changes: all but `input`.
enum class Phase { none, build, layout, paint, input };
struct Doing {
    Box* box = nullptr;
    Phase phase = Phase::none;
    auto operator<=>(const Doing&) const = default;
};

inline Doing doing;

struct Now {  // a box does this for as long as it lives
    Doing outer = doing;
    Now(Box* box, Phase phase) { doing = {box, phase}; }
    ~Now() { doing = outer; }
};

// Who has read a cell, and in which phase.
class Readers {
  public:
    void note();
    void tell();

  private:
    std::map<Doing, std::weak_ptr<Box>> known_;
    size_t most_ = 32;
};

// State that views read: `*cell` in a build, a layout or a paint repeats just that.
template <class T>
class Cell {
  public:
    Cell(T value = {}) : value_(std::move(value)) {}
    Cell(const Cell&) = delete;
    const T& operator*() const { return readers_.note(), value_; }
    const T* operator->() const { return &**this; }
    void operator=(T value) {
        if (value != value_) edit([&](T& old) { old = std::move(value); });
    }
    void edit(auto&& change) { change(value_), tell(); }
    void tell() const { readers_.tell(); }

  private:
    T value_;
    mutable Readers readers_;
};

}  // namespace torvale
