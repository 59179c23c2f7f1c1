#pragma once

#include <functional>
#include <string>

namespace torvale {

// Asks for a line of text in a dialog.
struct Question {
    std::string title, text;
    size_t most = 40;                                           // visible characters
    std::function<std::string(const std::string&)> find_error;  // empty: the answer is fine
    std::function<void(std::string)> on_answer;
};

void ask(Question question);  // to be called in an `on_tap`

}  // namespace torvale
