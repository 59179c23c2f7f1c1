#include "platform/testing.h"

#include <sched.h>

#include <cstdlib>
#include <stdexcept>
#include <thread>

namespace torvale::testing {

bool in_own_network(const std::function<void()>& test) {
    bool is_allowed = false;
    std::exception_ptr thrown;
    std::thread([&] {
        if (unshare(CLONE_NEWNET) != 0) return;
        is_allowed = true;
        try {
            shell("ip link set lo up");
            test();
        } catch (...) {
            thrown = std::current_exception();
        }
    }).join();
    if (thrown) std::rethrow_exception(thrown);
    return is_allowed;
}

void shell(const std::string& command) {
    if (std::system(command.c_str()) != 0) throw std::runtime_error(command);
}

}  // namespace torvale::testing
