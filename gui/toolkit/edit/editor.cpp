/*
 * Keeps one text with its selection, and whole copies of the versions before and after it.
 * Whatever changes the text calls keep() first, which puts the current version on past_ unless the
 * change goes on with a run of its kind; undo() and redo() then move versions between past_, now_
 * and future_. What an input method composes stays apart from now_, so it's in no version.
 */
#include "toolkit/edit/editor.h"

#include <utility>

#include "toolkit/canvas/breaks.h"

namespace torvale {
namespace {

constexpr size_t kMostVersions = 200;

}  // namespace

void Editor::set(std::string text) {
    *this = Editor();
    now_ = {std::move(text), 0, 0};
    now_.anchor = now_.caret = now_.text.size();
}

std::string_view Editor::selected() const {
    return std::string_view(now_.text).substr(start(), end() - start());
}

void Editor::select(size_t anchor, size_t caret) {
    now_.anchor = std::min(anchor, now_.text.size());
    now_.caret = std::min(caret, now_.text.size());
    last_ = Change::none;
}

void Editor::insert(std::string_view added, size_t most) {
    composed_.clear();
    const size_t from = start(), to = end();
    const auto joined = [&] {
        return now_.text.substr(0, from) + std::string(added) + now_.text.substr(to);
    };
    if (most) {
        const std::string_view text = now_.text;
        const size_t others =
            count_characters(text.substr(0, from)) + count_characters(text.substr(to));
        // At each of its ends, a mark or a part of a flag may join what is there.
        const size_t room = (most > others ? most - others : 0) + 2;
        // With `most` 5 and "xyz" added behind "abcd", room is 3 and all of it passes here. The
        // loop then takes off "z" and "y", as joined() counts 7, 6 and at last 5.
        added = added.substr(0, end_of_characters(added, room));
        while (!added.empty() && count_characters(joined()) > most)
            added = added.substr(0, previous_character(added, added.size()));
    }
    if (added.empty() && from == to) return;
    // A blank gets a version of its own, so undoing a typed "ab cd" leads to "ab ", "ab" and then
    // the empty text.
    const bool is_typed = from == to && count_characters(added) == 1 && added != " ";
    keep(is_typed ? Change::typed : Change::other);
    now_ = {joined(), from + added.size(), from + added.size()};
}

void Editor::erase(size_t start, size_t end) {
    if (start == end) return;
    keep(Change::erased);
    now_.text.erase(start, end - start);
    now_.anchor = now_.caret = start;
}

void Editor::keep(Change change) {
    future_.clear();
    if (change == Change::other || change != last_) past_.push_back(now_);
    if (past_.size() > kMostVersions) past_.erase(past_.begin());
    last_ = change;
}

void Editor::undo() {
    if (past_.empty()) return;
    future_.push_back(std::exchange(now_, std::move(past_.back())));
    past_.pop_back();
    // The next change must not join a run from before, or this version would not be kept.
    last_ = Change::none;
}

void Editor::redo() {
    if (future_.empty()) return;
    past_.push_back(std::exchange(now_, std::move(future_.back())));
    future_.pop_back();
    last_ = Change::none;
}

void Editor::compose(std::string_view text, size_t caret) {
    if (!text.empty()) erase(start(), end());
    composed_ = text;
    composing_caret_ = std::min(caret, text.size());
}

}  // namespace torvale
