#pragma once

#include <string>

#include "base/error.h"

namespace torvale {

// By this name the desktop knows the program: its windows, its messages and its entries.
inline constexpr const char* kDesktopName = "quillmont";

// What the desktop is to start: this program, or what runs all else that a trial needs.
std::string program_to_start();

// A file by which the desktop finds the program in a folder of the user's. It counts only if it
// starts the program at the same path. All of it blocks.
class DesktopEntry {
  public:
    // Starts the program when its user logs in. What the desktop adds to it stays, also when that
    // switches it off.
    static DesktopEntry autostart(const std::string& program);

    // Puts the program among the user's others, and says which picture file its windows are known
    // by.
    static DesktopEntry application(const std::string& program, const std::string& icon);

    bool is_there() const;
    // Whether the user has made the program's place among others his own, or hidden it. It isn't
    // his only because the program or its data were elsewhere then.
    bool is_edited() const;
    Result<> set(bool wanted) const;

  private:
    DesktopEntry(std::string folder, std::string text, bool may_grow = false)
        : folder_(std::move(folder)), text_(std::move(text)), may_grow_(may_grow) {}

    const std::string folder_, text_;
    const bool may_grow_;
};

}  // namespace torvale
