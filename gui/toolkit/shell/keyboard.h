#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "toolkit/view/ui.h"

class QInputMethodEvent;
class QInputMethodQueryEvent;
class QKeyEvent;

namespace torvale {

int units_before(const std::string& text, size_t place);  // of UTF-16, as Qt counts

// Keys and input methods of a window. What is typed goes to the box that writes, all else is a key.
class Keyboard {
  public:
    void press(Ui& ui, const QKeyEvent& key, double time);
    void release(const QKeyEvent& key);
    void write(Ui& ui, const QInputMethodEvent& event);
    void answer(const Ui& ui, QInputMethodQueryEvent& question) const;
    void follow(const Ui& ui);  // tells the input method what has changed

  private:
    struct Stroke {
        int key = 0;
        uint64_t time = 0;
        bool operator==(const Stroke&) const = default;
    };
    Stroke released_;
    std::optional<Writing> told_;
};

}  // namespace torvale
