#pragma once

#include <memory>

#include "async/loop.h"
#include "outbound/node_supplies.h"

// What tests of nodes need; not part of the program.
namespace torvale::testing {

// On the loop of the test, for clients that keep sessions; the others need none that runs.
inline NodeSupplies supplies_on(Loop& loop) {
    return {TaskScope(loop, std::make_shared<TaskTracker>(), Token()), nullptr, nullptr};
}
inline NodeSupplies plain_supplies() {
    static Loop idle;
    return supplies_on(idle);
}

}  // namespace torvale::testing
