#pragma once

#include <QAbstractNativeEventFilter>
#include <cstdint>
#include <functional>

struct xcb_connection_t;

namespace torvale {

// Where the desktop softens what lies behind windows that let it through. On X11, compositors that
// can do it say so at the root window; elsewhere nobody is asked.
class Backdrop final : QAbstractNativeEventFilter {
  public:
    explicit Backdrop(std::function<void()> on_change);
    ~Backdrop() override;

    bool is_offered() const { return is_offered_; }
    void ask(uint32_t window) const;  // for all of it

  private:
    bool look() const;
    bool nativeEventFilter(const QByteArray& type, void* event, qintptr*) override;

    std::function<void()> on_change_;
    xcb_connection_t* desktop_ = nullptr;
    uint32_t root_ = 0, request_ = 0, compositor_ = 0;
    bool is_offered_ = false;
};

}  // namespace torvale
