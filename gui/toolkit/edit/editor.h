#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace torvale {

// A text while someone writes it: the selection, what an input method is composing, and the way
// back. Places are those of canvas/breaks.h.
class Editor {
  public:
    void set(std::string text);  // as it comes from elsewhere: there is no way back behind it
    const std::string& text() const { return now_.text; }

    // The selection reaches from the anchor to the caret, in either direction.
    size_t anchor() const { return now_.anchor; }
    size_t caret() const { return now_.caret; }
    size_t start() const { return std::min(now_.anchor, now_.caret); }
    size_t end() const { return std::max(now_.anchor, now_.caret); }
    std::string_view selected() const;
    void select(size_t anchor, size_t caret);

    // Replaces the selection. Of text that is too long, the beginning is taken: `most` counts
    // visible characters, 0 is any number.
    void insert(std::string_view text, size_t most = 0);
    void erase(size_t start, size_t end);
    void undo();
    void redo();

    // Text that an input method may still change stands at the caret, but isn't part of the text.
    // It ends by an `insert` or an empty one.
    void compose(std::string_view text, size_t caret);
    const std::string& composed() const { return composed_; }
    size_t composing_caret() const { return composing_caret_; }

  private:
    struct Version {
        std::string text;
        size_t anchor = 0, caret = 0;
    };
    enum class Change { none, typed, erased, other };

    void keep(Change change);

    Version now_;
    std::vector<Version> past_, future_;
    Change last_ = Change::none;  // of one kind in a row, all are undone together
    std::string composed_;
    size_t composing_caret_ = 0;
};

}  // namespace torvale
