#include "net/splice.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

namespace torvale {
namespace {

constexpr int kPipeSize = 256 * 1024;
constexpr size_t kKept = 16;

struct Ends {
    int read;
    int write;
};

struct Store {
    std::vector<Ends> pipes;

    ~Store() {
        for (const Ends& pipe : pipes) {
            close(pipe.read);
            close(pipe.write);
        }
    }
};
thread_local Store store;

}  // namespace

SplicePipe SplicePipe::take() {
    if (!store.pipes.empty()) {
        const Ends pipe = store.pipes.back();
        store.pipes.pop_back();
        return {pipe.read, pipe.write};
    }
    int ends[2];
    if (pipe2(ends, O_NONBLOCK | O_CLOEXEC) != 0) return {-1, -1};
    fcntl(ends[1], F_SETPIPE_SZ, kPipeSize);  // the usual size does as well
    return {ends[0], ends[1]};
}

SplicePipe::~SplicePipe() {
    if (read_end_ < 0) return;
    if (held_ == 0 && store.pipes.size() < kKept) {
        store.pipes.push_back({read_end_, write_end_});
        return;
    }
    close(read_end_);
    close(write_end_);
}

Result<size_t> SplicePipe::fill_from(int socket) {
    const ssize_t count =
        splice(socket, nullptr, write_end_, nullptr, kPipeSize, SPLICE_F_MOVE | SPLICE_F_NONBLOCK);
    if (count < 0) return fail_errno(errno);
    held_ += size_t(count);
    return size_t(count);
}

Task<Result<>> SplicePipe::empty_into(Fd* socket) {
    while (held_ > 0) {
        if (socket->is_full()) co_await socket->writable();
        const ssize_t count = splice(read_end_, nullptr, socket->get(), nullptr, held_,
                                     SPLICE_F_MOVE | SPLICE_F_NONBLOCK);
        if (count >= 0)
            held_ -= size_t(count);
        else if (errno == EAGAIN)
            socket->mark_full();
        else
            co_return fail_errno(errno);
    }
    co_return Result<>{};
}

}  // namespace torvale
