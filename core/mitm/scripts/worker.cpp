#include "mitm/scripts/worker.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <utility>

#include "async/race.h"
#include "log/log.h"

namespace torvale::mitm {

using script_worker::Message;

constexpr auto kStartLimit = std::chrono::seconds(30);

Result<std::unique_ptr<Worker>> Worker::start(uint64_t memory) {
    std::error_code error;
    const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe", error);
    if (error) return fail_errno(error.value());
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return fail_errno(errno);
    OwnedFd here(ends[0]), there(ends[1]);
    fcntl(here.get(), F_SETFL, O_NONBLOCK);
    const char* const zone = getenv("TZ");
    auto process = TRY(ChildProcess::start_apart(own.parent_path() / "QuillmontScriptWorker",
                                                 {std::to_string(memory), zone ? zone : ""},
                                                 std::move(there)));
    return std::unique_ptr<Worker>(new Worker(memory, std::move(process), here.release()));
}

Task<bool> Worker::is_ready() {
    while (!has_said_ready_) {
        const auto message = co_await timeout(kStartLimit, receive());
        if (!message) co_return false;
        has_said_ready_ = message->kind == Message::Kind::Ready;
    }
    // It may have been killed since.
    pollfd socket{.fd = socket_.get(), .events = 0};
    co_return poll(&socket, 1, 0) == 0;
}

Task<Result<>> Worker::send(Message message) {
    if (message.kind == Message::Kind::RunScript || message.kind == Message::Kind::CheckScript)
        has_said_ready_ = false;
    for (;;) {
        const Result<> sent = script_worker::send(socket_.get(), message);
        if (sent || sent.error().os_code != EAGAIN) co_return sent;
        socket_.mark_full();
        co_await socket_.writable();
    }
}

Task<Result<Message>> Worker::receive() {
    for (;;) {
        Result<Message> message = script_worker::receive(socket_.get());
        if (message || message.error().os_code != EAGAIN) co_return message;
        socket_.mark_drained();
        co_await socket_.readable();
    }
}

Task<> Worker::end() {
    process_->signal(SIGKILL);
    const std::string end = co_await process_->heard_out(
        [](std::string_view words) { log_debug("[MITM] a script worker said: {}", words); });
    log_debug("[MITM] a script worker has ended: {}", end);
}

}  // namespace torvale::mitm
