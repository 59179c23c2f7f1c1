#pragma once

#include <deque>
#include <string>
#include <utility>

namespace torvale {

// The last hundred lines that the core and the service itself had to say. Nothing of them reaches a
// file.
class LogRing {
  public:
    void add(std::string line) {
        if (lines_.size() == 100) lines_.pop_front();
        lines_.push_back(std::move(line));
    }

    std::string text() const {  // oldest first, with a line feed between two lines
        std::string text;
        for (const std::string& line : lines_)
            (text += line) += '\n';
        if (!text.empty()) text.pop_back();
        return text;
    }

  private:
    std::deque<std::string> lines_;
};

}  // namespace torvale
