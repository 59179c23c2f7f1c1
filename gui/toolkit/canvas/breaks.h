#pragma once

#include <cstddef>
#include <string_view>
#include <utility>

namespace torvale {

// Places in a text are counted in bytes and lie between visible characters: a letter with its
// marks, a flag or a family of emoji is one of them, and is never divided.
size_t next_character(std::string_view text, size_t place);
size_t previous_character(std::string_view text, size_t place);

size_t count_characters(std::string_view text);
size_t end_of_characters(std::string_view text, size_t count);  // of the first ones

// Where the next word ends, or the previous one begins.
size_t next_word(std::string_view text, size_t place);
size_t previous_word(std::string_view text, size_t place);

// The word, or the space between words, that a place is in.
std::pair<size_t, size_t> word_at(std::string_view text, size_t place);

}  // namespace torvale
