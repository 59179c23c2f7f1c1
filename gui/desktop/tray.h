#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "async/task.h"
#include "desktop/bus.h"

namespace torvale {

// A square picture, four bytes for each pixel: alpha, red, green, blue.
struct TrayIcon {
    int size = 0;
    std::vector<uint8_t> pixels;

    bool operator==(const TrayIcon&) const = default;
};

// What a click does, with the desktop's token for raising a window, if it gives one.
using TrayAction = std::function<void(const std::string& token)>;

struct TrayItem {
    std::string label;  // empty: a line between the others
    TrayAction act = [](const std::string&) {};

    bool operator==(const TrayItem& other) const { return label == other.label; }
};

struct TrayContent {
    std::string title;
    TrayIcon icon;
    std::vector<TrayItem> menu;

    bool operator==(const TrayContent&) const = default;
};

// The program's icon in the desktop's tray, with its menu. It is there as long as the object, and
// comes back when the desktop's panel was started anew.
class Tray {
  public:
    Tray(std::shared_ptr<Bus> bus, TrayAction on_activate);

    // Puts the icon there and keeps it. Run it as long as the object lives.
    Task<> run();

    // Nothing is sent while it looks the same, but the newest actions count.
    void show(TrayContent content);

    bool is_visible() const { return is_visible_; }  // not every desktop has a tray

  private:
    struct Calls;  // of the desktop to this program

    Task<bool> has_panel();

    const std::shared_ptr<Bus> bus_;
    const TrayAction on_activate_;
    std::vector<BusSlot> objects_;
    TrayContent content_;
    uint32_t revision_ = 1;  // of the menu
    std::string token_;      // for the next click
    bool is_visible_ = false;
};

}  // namespace torvale
