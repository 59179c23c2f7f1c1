#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <utility>

namespace torvale {

// Someone who reads cells and has to know when one of them changes.
class CellReader {
  public:
    virtual std::weak_ptr<CellReader> weak() = 0;

    // `purpose` is what the cell was read for. To be told again, read it again.
    virtual void cell_changed(int purpose) = 0;

  protected:
    ~CellReader() = default;
};

// Who reads now, and for what.
struct Reading {
    CellReader* reader = nullptr;
    int purpose = 0;
    auto operator<=>(const Reading&) const = default;
};

inline Reading reading;

// For as long as it lives, cells are read by this one.
class ReadingAs {
  public:
    explicit ReadingAs(Reading now) : outer_(std::exchange(reading, now)) {}
    ReadingAs(const ReadingAs&) = delete;
    ~ReadingAs() { reading = outer_; }

  private:
    Reading outer_;
};

class CellReaders {
  public:
    void note();
    void tell();  // in the order in which they began to read

  private:
    struct Known {
        std::weak_ptr<CellReader> reader;
        size_t nth = 0;
    };
    std::map<Reading, Known> known_;
    size_t next_ = 0, most_ = 32;
};

// A piece of the program's state. Views that read it with `*cell` are shown anew when it changes;
// code that is no view follows it by a Watch.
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
    void update(auto&& change) {  // tells nobody when it changes nothing
        T next = value_;
        change(next);
        *this = std::move(next);
    }
    void edit(auto&& change) { change(value_), tell(); }
    void tell() const { readers_.tell(); }

  private:
    T value_;
    mutable CellReaders readers_;
};

}  // namespace torvale
