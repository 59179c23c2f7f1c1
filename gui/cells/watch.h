#pragma once

#include <memory>
#include <type_traits>
#include <utility>

#include "cells/cell.h"

namespace torvale {

// Follows what a function makes of some cells, and calls another with the new value each time that
// it has changed, before the assignment to the cell returns:
//
//     Watch watch([&] { return settings->language; }, [&](Language language) { ... });
class Watch {
  public:
    Watch() = default;
    template <class Look, class React>
    Watch(Look look, React react) {
        auto follower = std::make_shared<Follower<Look, React>>(std::move(look), std::move(react));
        follower->last = follower->see();
        follower_ = std::move(follower);
    }

  private:
    template <class Look, class React>
    struct Follower final : CellReader, std::enable_shared_from_this<Follower<Look, React>> {
        Follower(Look l, React r) : look(std::move(l)), react(std::move(r)) {}

        auto see() {
            ReadingAs self({this});
            return look();
        }
        std::weak_ptr<CellReader> weak() override { return this->weak_from_this(); }
        void cell_changed(int) override {
            auto now = see();
            if (now == last) return;
            last = now;
            ReadingAs nobody({});
            react(std::move(now));
        }

        Look look;
        React react;
        std::decay_t<std::invoke_result_t<Look&>> last{};
    };

    std::shared_ptr<CellReader> follower_;
};

}  // namespace torvale
