/*
 * Finds the places in a UTF-8 text where visible characters and words begin and end, with ICU's
 * break iterators. Each search goes through look, which hands the text to one of two iterators
 * that are made at first use and then kept. As they are shared and remember where they are, no two
 * searches may run at once, nor one inside another.
 */
#include "toolkit/canvas/breaks.h"

#include <unicode/brkiter.h>
#include <unicode/utext.h>

#include <algorithm>
#include <functional>
#include <memory>

namespace torvale {
namespace {

using Iterator = icu::BreakIterator;
using Maker = Iterator*(const icu::Locale&, UErrorCode&);

std::unique_ptr<Iterator> make(Maker* maker) {
    UErrorCode error = U_ZERO_ERROR;
    return std::unique_ptr<Iterator>(maker(icu::Locale::getRoot(), error));
}

// Offsets are bytes, as ICU counts in the units of the UTF-8 text that was opened. A search that
// runs out of text gives DONE, which becomes the end of the text.
size_t look(Iterator& iterator, std::string_view text,
            const std::function<int(Iterator&)>& search) {
    UErrorCode error = U_ZERO_ERROR;
    UText* opened = utext_openUTF8(nullptr, text.data(), int64_t(text.size()), &error);
    iterator.setText(opened, error);
    const int found = search(iterator);
    utext_close(opened);  // the iterator has a view of its own, which is replaced at the next look
    return found == Iterator::DONE ? text.size() : size_t(found);
}

Iterator& characters() {
    static const auto iterator = make(&Iterator::createCharacterInstance);
    return *iterator;
}

Iterator& words() {
    static const auto iterator = make(&Iterator::createWordInstance);
    return *iterator;
}

bool ends_word(const Iterator& iterator) {
    return iterator.getRuleStatus() >= UBRK_WORD_NONE_LIMIT;
}

}  // namespace

size_t next_character(std::string_view text, size_t place) {
    if (place >= text.size()) return text.size();
    return look(characters(), text, [&](Iterator& it) { return it.following(int(place)); });
}

size_t previous_character(std::string_view text, size_t place) {
    if (place == 0) return 0;
    return look(characters(), text, [&](Iterator& it) { return it.preceding(int(place)); });
}

size_t count_characters(std::string_view text) {
    size_t count = 0;
    look(characters(), text, [&](Iterator& it) {
        while (it.next() != Iterator::DONE)
            ++count;
        return 0;
    });
    return count;
}

size_t end_of_characters(std::string_view text, size_t count) {
    return look(characters(), text, [&](Iterator& it) {
        int at = 0;
        while (count-- > 0 && at != Iterator::DONE)
            at = it.next();
        return at;
    });
}

size_t next_word(std::string_view text, size_t place) {
    if (place >= text.size()) return text.size();
    return look(words(), text, [&](Iterator& it) {
        int at = it.following(int(place));
        // In "one, two" from 3, the comma ends at 4 and the space at 5; neither is a word, so it
        // goes on to 8.
        while (at != Iterator::DONE && !ends_word(it))
            at = it.next();
        return at;
    });
}

size_t previous_word(std::string_view text, size_t place) {
    if (place == 0) return 0;
    return look(words(), text, [&](Iterator& it) {
        for (int end = int(place);;) {
            const int start = it.preceding(end);
            if (start <= 0) return 0;
            // The status belongs to the piece that ends where the iterator is, so it steps from
            // the start of the piece to its end to read it.
            it.next();
            if (ends_word(it)) return start;
            end = start;
        }
    });
}

std::pair<size_t, size_t> word_at(std::string_view text, size_t place) {
    if (text.empty()) return {0, 0};
    // A place at the very end belongs to the last character: in "one two", 7 becomes 6, which
    // gives 4 to 7.
    const size_t within = std::min(place, previous_character(text, text.size()));
    const size_t end = look(words(), text, [&](Iterator& it) { return it.following(int(within)); });
    const size_t start = look(words(), text, [&](Iterator& it) { return it.preceding(int(end)); });
    return {start, end};
}

}  // namespace torvale
