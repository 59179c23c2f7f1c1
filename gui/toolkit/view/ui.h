#pragma once

#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <typeindex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "toolkit/view/view.h"

namespace torvale {

// The content of a window: frames, gestures and focus. It knows no window system: time, size and
// input are what it's told, so that a test drives it frame by frame.
class Ui {
  public:
    explicit Ui(View root);
    void resize(Size size, double scale);
    // Runs timers, builds and lays out; returns what must be painted, in whole pixels.
    Rect frame(double now);
    void paint(Canvas& canvas) { root_->paint(canvas); }
    void repaint();      // all of it
    double due() const;  // when the next frame or timer is; never: infinity
    void after(double seconds, std::function<void()> call);
    std::function<void()> wake = [] {};
    void stir() { stirred_ = true, wake(); }  // a frame is due

    double now = 0, scale = 1;
    bool still = false;  // someone who wants less motion: all is at its target at once
    double whole(double length) const { return std::round(length * scale) / scale; }  // pixels

    // What happens in the window, in its places.
    bool input(Input input);
    void hover(std::optional<Point> at);  // the pointer is there, and nothing is pressed
    Cursor cursor() const;
    void reveal(Box& box);  // brings it into sight; of what is written in, the caret
    void show_wrong_field() { seeks_wrong_ = true, stir(); }  // the first, once it's marked so
    Box* uppermost(Point at) const;                           // of those that care for the pointer
    std::optional<Writing> writing() const;                   // of who has the focus and takes text

    // The clipboard. Without a window, just of this Ui.
    std::function<void(std::string)> copy = [this](std::string text) { copied_ = std::move(text); };
    std::function<std::string()> paste = [this] { return copied_; };

    // For screen readers and tests.
    AccessNode access() const;
    bool has_focus(const Box& box) const { return focus_ == &box; }
    void act(Box& box);                                  // as its key would
    void select(Box& box, size_t anchor, size_t caret);  // in its Writing
    Box& find(std::string_view name) const;
    void tap(std::string_view name);

  private:
    friend class Box;

    std::vector<Box*> seen(bool as_read = false) const;  // parents first, the uppermost ones last
    bool can_reach(const Box* box) const;
    Claim offer(Box* box, Input input);  // at: in the window
    bool press_key(const Input& input);
    void begin_gesture(const Input& input);
    void begin_drag(Input input);
    void focus_pressed();
    bool follow_gesture(Input input);
    void set_focus(Box* box);
    void return_focus();
    void move_focus(std::string_view key);  // a tab, an arrow, or Enter: to the next field
    Box* find_that_way(std::string_view arrow, const std::vector<Box*>& boxes) const;
    void lead_to(Box* next);
    void lead_to_wrong_field();
    void follow_pointer();
    void tell_flags();

    Size size_;
    Box* focus_ = nullptr;
    std::vector<std::weak_ptr<Box>> covered_focus_;  // the last one first to get it back
    std::vector<Box*> rivals_;                       // for the gesture under way
    std::vector<std::pair<double, Point>> trail_;    // of the pointer
    Point pressed_;
    int taps_ = 0;
    std::weak_ptr<Box> meant_;  // by the last press that counted
    double meant_at_ = -1;      // when that came
    bool only_drags_ = false;   // the latest press, which met what has come since
    bool dragged_ = false;      // away from where it was pressed
    bool held_ = false;         // see Input
    std::optional<Point> pointer_;
    std::vector<Box*> hovered_;  // the uppermost one first, then those around it
    std::string copied_;
    bool keyboard_ = false, stirred_ = true, stale_ = false, stale_flags_ = false;
    bool seeks_wrong_ = false;
    std::multimap<double, std::function<void()>> timers_;
    Rect lost_;  // where removed boxes were
    std::unordered_map<size_t, std::weak_ptr<Box>> roaming_;
    std::map<std::pair<std::string, std::type_index>, std::shared_ptr<void>> kept_;  // states
    unsigned versions_ = 0;
    std::vector<std::shared_ptr<Box>> removed_;  // until the frame ends: another may want them
    std::shared_ptr<Box> root_;
};

}  // namespace torvale
