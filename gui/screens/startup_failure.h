#pragma once

#include <functional>
#include <string>

#include "base/error.h"
#include "kit/floating/banners.h"
#include "kit/layers/floats.h"
#include "toolkit/view/view.h"

namespace torvale {

// All there is to see when the program can't start: why, and ways out.
class StartupFailure {
  public:
    struct Ways {
        std::function<void(std::string)> copy;  // to the clipboard
        std::function<Result<>()> clear_data;   // all that the program has stored
        std::function<void()> leave;
    };

    StartupFailure(const Error& error, Ways ways);

    View view();
    void ask_to_start_over();  // at once, as only the settings are damaged

  private:
    View page();
    View actions();
    void copy();
    void ask_to_clear();
    void clear();

    const std::string reason_;
    const bool is_disks_;  // which takes nothing, so there is no use in clearing it
    const Ways ways_;
    Floats floats_;
    Banners banners_;
};

}  // namespace torvale
