#include "server/datagram_socket.h"

#include <algorithm>
#include <chrono>

namespace torvale {

using namespace std::chrono_literals;

Task<Result<>> DatagramSocket::send_from(IpAddress own, DatagramBatch batch) {
    const auto turn = co_await sending_.lock();
    if (!socket_) co_return fail(ErrorKind::BrokenPipe);
    co_return co_await socket_->send_from(own, std::move(batch));
}

Task<> DatagramSocket::receive_all(std::function<void(DatagramBatch)> take) {
    Clock::duration pause{};
    for (;;) {
        auto batch = co_await socket_->receive();
        if (batch) {
            pause = {};
            take(std::move(*batch));
            co_await Yield{};  // these go on before more of them come
        } else {
            pause = std::clamp<Clock::duration>(2 * pause, 5ms, 1s);
            co_await sleep(pause);
        }
    }
}

Task<> DatagramSocket::close() {
    const auto turn = co_await sending_.lock();
    socket_.reset();
}

}  // namespace torvale
