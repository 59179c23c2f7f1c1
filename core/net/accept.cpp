#include "net/accept.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <utility>

#include "async/loop.h"
#include "log/log.h"
#include "log/once_a_minute.h"

namespace torvale {

using namespace std::chrono_literals;

Task<> accept_from(std::shared_ptr<TcpListener> listener,
                   std::function<void(std::unique_ptr<TcpStream>)> take) {
    Clock::duration pause{};
    OnceAMinute warning;
    for (unsigned round = 1;; ++round) {
        auto stream = co_await listener->accept();
        if (stream) {
            pause = {};
            take(std::move(*stream));
            if (round % 32 == 0) co_await Yield{};
            continue;
        }
        if (warning.is_due()) {
            if (stream.error().os_code == EMFILE || stream.error().os_code == ENFILE)
                log_warning("accept: out of file descriptors, backing off");
            else
                log_warning("accept failed: {}", stream.error().text());
        }
        pause = std::clamp<Clock::duration>(2 * pause, 5ms, 1s);
        co_await sleep(pause);
    }
}

}  // namespace torvale
