#pragma once

#include <cstddef>
#include <deque>
#include <functional>
#include <string>
#include <vector>

namespace torvale {

enum class BannerLevel { info, success, warning, error };

struct Banner {
    std::string text;
    BannerLevel level = BannerLevel::info;
    std::function<void()> on_tap = {};
    std::function<bool()> holds = {};  // whether it is still true; absent: for good
    size_t id = 0;
    double since = -1;  // when it was first seen
    bool leaves = false;

    double seconds() const;  // to read it
    bool is_over() const { return holds && !holds(); }
    bool repeats(const Banner& other) const { return text == other.text && level == other.level; }
};

// Decides which messages are on the screen. Nothing is said twice at a time, errors come first, and
// each stays long enough to be noticed, however many wait. What is no longer true goes at once.
class BannerQueue {
  public:
    void add(Banner banner);
    void dismiss(size_t id);                // it begins to leave
    void remove(size_t id);                 // it has left
    void hold(bool held);                   // while one is dragged, nothing changes
    void advance(double now, size_t room);  // for so many at a time
    double due() const;                     // when to advance next

    const std::vector<Banner>& shown() const { return shown_; }  // the newest first

  private:
    std::vector<Banner> shown_;
    std::deque<Banner> waiting_;
    size_t last_id_ = 0;
    bool held_ = false;
};

}  // namespace torvale
