#pragma once

#include <string>

#include "base/error.h"

namespace torvale {

// Whether the desktop starts the program when its user logs in, as an entry in the user's autostart
// folder. It counts only if it starts the program at this path. All of it blocks.
class Autostart {
  public:
    explicit Autostart(std::string program);

    bool is_on() const;
    Result<> set(bool on) const;

  private:
    std::string entry() const;

    const std::string program_;
    const std::string folder_;
};

}  // namespace torvale
