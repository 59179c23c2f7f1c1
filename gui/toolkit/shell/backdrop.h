#pragma once

#include <QAbstractNativeEventFilter>
#include <cstdint>
#include <functional>

struct xcb_connection_t;

namespace torvale {

bool is_wayland();  // where windows learn neither their place nor that they are minimized

// What the desktop shows where a window has painted nothing or less than all. On X11, a compositor
// has to run for that, and those that soften what lies behind say so at the root window. Others do
// the first always, and nobody asks them for the second.
class Backdrop final : QAbstractNativeEventFilter {
  public:
    explicit Backdrop(std::function<void()> on_change);
    ~Backdrop() override;

    bool is_seen() const { return now_.is_seen; }  // what lies behind, instead of black
    bool is_soft() const { return now_.is_soft; }  // for windows that ask for it
    void ask(uint32_t window) const;               // for all of it

  private:
    struct Offer {
        bool is_seen = false, is_soft = false;
        bool operator==(const Offer&) const = default;
    };
    Offer look() const;
    bool nativeEventFilter(const QByteArray& type, void* event, qintptr*) override;

    std::function<void()> on_change_;
    xcb_connection_t* desktop_ = nullptr;
    uint32_t root_ = 0, request_ = 0, compositor_ = 0;
    int selection_notice_ = 0;  // the kind of event by which compositors come and go
    Offer now_;
};

}  // namespace torvale
