#include "net/tcp_stream.h"

#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <system_error>

#include "async/race.h"
#include "async/root_task.h"
#include "net/last_words.h"
#include "net/socket_address.h"
#include "platform/socket_owner.h"

namespace torvale {
namespace {

// Whether the connection still exists for the system.
bool is_there(int fd) {
    tcp_info info{};
    socklen_t size = sizeof info;
    return getsockopt(fd, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 && info.tcpi_state != TCP_CLOSE;
}

// How many bytes of what was written the peer has still to receive.
size_t undelivered(int fd) {
    int bytes = 0;
    if (ioctl(fd, SIOCOUTQ, &bytes) != 0 || bytes <= 0) return 0;
    return is_there(fd) ? size_t(bytes) : 0;
}

// Drops what the peer has said. True: it will say no more, or says too much.
bool drop_rest(int fd, size_t& allowance) {
    std::array<uint8_t, 16 * 1024> rest;
    for (;;) {
        const ssize_t count = recv(fd, rest.data(), rest.size(), 0);
        if (count < 0 && errno == EAGAIN) return false;
        if (count <= 0 || size_t(count) > allowance) return true;
        allowance -= size_t(count);
    }
}

Task<> until_readable(Fd* socket) {
    co_await socket->readable();
}

// The peer may have more to say, be it only TLS's closing notice. Bytes that nobody reads would
// make of the end a reset, which takes back what the peer has yet to receive.
RootTask hear_out(std::unique_ptr<Fd> socket, std::shared_ptr<void> /*companion*/,
                  size_t allowance) {
    constexpr auto kSilence = std::chrono::seconds(10);
    const auto deadline = Clock::now() + std::chrono::minutes(2);
    while (Clock::now() < deadline) {
        const size_t before = undelivered(socket->get());
        const auto news = co_await timeout(kSilence, until_readable(socket.get()));
        const bool is_over =
            news ? drop_rest(socket->get(), allowance) : undelivered(socket->get()) >= before;
        if (is_over) co_return;
    }
}

}  // namespace

TcpStream::TcpStream(int descriptor) : fd_(descriptor) {
    const int on = 1;
    is_tcp_ = setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) == 0;
    if (!is_tcp_) fd_.distrust_short_reads();
}

TcpStream::TcpStream(int descriptor, std::optional<SocketAddress> peer,
                     std::optional<SocketAddress> local)
    : fd_(descriptor), is_tcp_(true), peer_(peer), local_(local) {}

TcpStream::~TcpStream() {
    if (has_heard_end_ || is_broken_off_ || !fd_.has_loop()) return;
    if (!has_said_end_ && (undelivered(fd_.get()) == 0 || ::shutdown(fd_.get(), SHUT_WR) != 0))
        return;
    size_t allowance = 1024 * 1024;
    if (drop_rest(fd_.get(), allowance)) return;
    try {
        hear_out(std::make_unique<Fd>(fd_.release()), std::move(companion_), allowance)();
    } catch (const std::system_error&) {  // the system can't watch it: it is closed
    }
}

std::optional<Result<Buffer>> TcpStream::try_read() {
    if (fd_.is_drained()) return {};
    Buffer buffer = Buffer::take(Buffer::kStreamRead);
    const auto room = buffer.free_space();
    const ssize_t count = recv(fd_.get(), room.data(), room.size(), 0);
    if (count >= 0) {
        if (size_t(count) < room.size()) fd_.mark_drained_after_short_read();
        has_heard_end_ = count == 0;
        buffer.fill(size_t(count));
        return buffer;
    }
    if (errno != EAGAIN) return fail_errno(errno);
    fd_.mark_drained();
    return {};
}

std::optional<Result<>> TcpStream::try_write(Bytes& data) {
    while (!data.empty()) {
        if (fd_.is_full()) return {};
        const ssize_t count = send(fd_.get(), data.data(), data.size(), MSG_NOSIGNAL);
        if (count >= 0)
            data = data.subspan(size_t(count));
        else if (errno == EAGAIN)
            fd_.mark_full();
        else
            return fail_errno(errno);
    }
    return Result<>{};
}

Task<Result<Buffer>> TcpStream::read_when_ready() {
    for (;;) {
        if (auto done = try_read()) co_return std::move(*done);
        co_await fd_.readable();
    }
}

Task<Result<>> TcpStream::write_when_ready(Bytes data) {
    for (;;) {
        if (auto done = try_write(data)) co_return std::move(*done);
        co_await fd_.writable();
    }
}

Task<Result<Buffer>> TcpStream::read() {
    return [this]() -> Task<Result<Buffer>> {
        if (auto done = try_read()) return std::move(*done);
        return read_when_ready();
    };
}

Task<Result<>> TcpStream::write(Bytes data) {
    return [this, data]() mutable -> Task<Result<>> {
        if (auto done = try_write(data)) return std::move(*done);
        return write_when_ready(data);
    };
}

Task<Result<>> TcpStream::shutdown() {
    if (::shutdown(fd_.get(), SHUT_WR) != 0 && errno != ENOTCONN) co_return fail_errno(errno);
    has_said_end_ = true;
    co_return Result<>{};
}

Task<> TcpStream::break_off(Clock::duration patience) {
    is_broken_off_ = true;
    co_await until_delivered([this] { return undelivered(fd_.get()); }, patience);
    const linger reset{1, 0};
    setsockopt(fd_.get(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
}

Task<bool> TcpStream::has_left() {
    if (!is_tcp_) return false;
    if (!is_there(fd_.get())) return true;
    const auto peer = peer_address(), local = local_address();
    return peer && local && is_abandoned(*peer, *local);
}

Task<> TcpStream::has_room() {
    pollfd poll{fd_.get(), POLLOUT, 0};
    if (!fd_.is_full() && ::poll(&poll, 1, 0) == 0) fd_.mark_full();
    while (fd_.is_full())
        co_await fd_.writable();
}

Task<Result<>> TcpStream::connected() {
    co_await fd_.writable();
    if (!fd_.may_have_failed()) co_return Result<>{};
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(fd_.get(), SOL_SOCKET, SO_ERROR, &error, &size) != 0) error = errno;
    if (error) co_return fail_errno(error);
    co_return Result<>{};
}

std::optional<SocketAddress> TcpStream::peer_address() const {
    if (!peer_) peer_ = peer_address_of(fd_.get());
    return peer_;
}

std::optional<SocketAddress> TcpStream::local_address() const {
    if (!local_) local_ = local_address_of(fd_.get());
    return local_;
}

bool TcpStream::leave_loop() {
    fd_.leave_loop();
    return true;
}

void TcpStream::join_loop() {
    fd_.join_loop();
}

}  // namespace torvale
