#pragma once

#include <functional>
#include <limits>
#include <string>

#include "kit/floating/banner_queue.h"
#include "toolkit/view/ui.h"

namespace torvale {

// Short messages that drop in from above, over everything else. They leave by themselves, by a tap,
// or when they're thrown back up.
class Banners {
  public:
    // `holds` tells from cells whether the message is still true.
    void show(std::string text, BannerLevel level = BannerLevel::info,
              std::function<void()> on_tap = {}, std::function<bool()> holds = {});
    View over(View content);

  private:
    struct Layer;
    struct Card;

    void change(auto&& act) {
        act(queue_), changes_.edit([](unsigned& count) { ++count; });
    }

    BannerQueue queue_;
    Cell<unsigned> changes_;
    double wakes_ = std::numeric_limits<double>::infinity();
};

}  // namespace torvale
