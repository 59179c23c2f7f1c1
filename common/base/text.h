#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// Small operations on UTF-8 text. Letters are the ASCII ones; all others compare as they are.
namespace torvale {

constexpr char to_lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
std::string to_lower(std::string_view text);
std::string to_upper(std::string_view text);
bool equal_ignoring_case(std::string_view a, std::string_view b);
bool is_ascii(std::string_view text);

// Without white space, in the sense of Unicode, at both ends.
std::string_view trim(std::string_view text);

// Without any of these bytes at both ends.
std::string_view trim(std::string_view text, std::string_view unwanted);

// In double quotes, with escapes for quotes, backslashes and control characters ("\x1b").
std::string quote(std::string_view text);

// With escapes for control characters only. For texts of strangers that people see line by line:
// they could begin a line of their own or command the terminal.
std::string escape_controls(std::string_view text);

inline bool is_one_of(std::string_view text, std::initializer_list<std::string_view> texts) {
    for (std::string_view other : texts)
        if (text == other) return true;
    return false;
}

// What stands before and after the first separator; absent when there is none.
inline std::optional<std::pair<std::string_view, std::string_view>> split_once(
    std::string_view text, std::string_view separator) {
    size_t at = text.find(separator);
    if (at == text.npos) return {};
    return {{text.substr(0, at), text.substr(at + separator.size())}};
}

// The pieces between separators, for a range-based for. There is always one more piece than
// separators, so an empty text has one empty piece.
class Split {
  public:
    struct End {};

    class Iterator {
      public:
        Iterator(std::string_view text, char separator) : rest_(text), separator_(separator) {
            cut();
        }
        std::string_view operator*() const { return piece_; }
        Iterator& operator++() {
            if (piece_.size() == rest_.size()) {
                at_end_ = true;
            } else {
                rest_.remove_prefix(piece_.size() + 1);
                cut();
            }
            return *this;
        }
        bool operator==(End) const { return at_end_; }

      private:
        void cut() { piece_ = rest_.substr(0, rest_.find(separator_)); }

        std::string_view rest_;  // begins with the piece
        std::string_view piece_;
        char separator_;
        bool at_end_ = false;
    };

    Split(std::string_view text, char separator) : text_(text), separator_(separator) {}
    Iterator begin() const { return {text_, separator_}; }
    End end() const { return {}; }

  private:
    std::string_view text_;
    char separator_;
};

}  // namespace torvale
