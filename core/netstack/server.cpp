#include "netstack/server.h"

#include "async/race.h"

namespace torvale::netstack {

void Server::notify() {
    has_work_ = true;
    work_.wake_all();
}

Task<> Server::run() {
    for (;;) {
        const auto next = stack_.serve(Clock::now());
        if (next && *next <= Clock::now()) {
            co_await Yield{};
        } else if (next) {
            (void)co_await race(wait_for_work(), sleep(*next - Clock::now()));
        } else {
            co_await wait_for_work();
        }
        has_work_ = false;
    }
}

Task<> Server::wait_for_work() {
    while (!has_work_)
        co_await work_.wait();
}

}  // namespace torvale::netstack
