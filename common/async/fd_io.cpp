/*
 * Turns non-blocking system calls into coroutines that try first, wait for readiness on EAGAIN and
 * repeat after EINTR. Waiting only after EAGAIN matters: the loop watches edge-triggered, so it
 * may not tell again of bytes that were already there.
 */
#include "async/fd_io.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

namespace torvale {

Task<Result<size_t>> read_some(Fd* from, std::span<uint8_t> room) {
    for (;;) {
        const ssize_t count = read(from->get(), room.data(), room.size());
        if (count >= 0) co_return size_t(count);
        if (errno == EAGAIN)
            co_await from->readable();
        else if (errno != EINTR)
            co_return fail_errno(errno);
    }
}

Task<Result<>> read_exactly(Fd* from, std::span<uint8_t> room) {
    while (!room.empty()) {
        const size_t count = CO_TRY(co_await read_some(from, room));
        // The end of the stream before the room is full; an empty room succeeds without reading.
        if (count == 0) co_return fail(ErrorKind::UnexpectedEof);
        room = room.subspan(count);
    }
    co_return Result<>{};
}

Task<Result<>> send_all(Fd* socket, Bytes data) {
    while (!data.empty()) {
        // Without the flag, a closed peer would raise SIGPIPE, which ends the process by default,
        // instead of giving EPIPE.
        const ssize_t count = send(socket->get(), data.data(), data.size(), MSG_NOSIGNAL);
        if (count >= 0)
            data = data.subspan(size_t(count));
        else if (errno == EAGAIN)
            co_await socket->writable();
        else if (errno != EINTR)
            co_return fail_errno(errno);
    }
    co_return Result<>{};
}

Task<Result<std::unique_ptr<Fd>>> accept_client(Fd* listener) {
    for (;;) {
        const int client = accept4(listener->get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (client >= 0) co_return std::make_unique<Fd>(client);
        // A client that gave up before it was accepted is no fault of the listener, so
        // ECONNABORTED just tries the next.
        if (errno == EAGAIN)
            co_await listener->readable();
        else if (errno != EINTR && errno != ECONNABORTED)
            co_return fail_errno(errno);
    }
}

}  // namespace torvale
