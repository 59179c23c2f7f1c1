#include "desktop/instance.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "async/fd_io.h"
#include "async/race.h"
#include "ipc/endpoint.h"
#include "platform/files.h"
#include "platform/local_socket.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

// Tells the process that has the lock.
Result<> hand_over(const std::string& path) {
    const std::string token = activation_token();
    Result<OwnedFd> other = connect_locally(path);
    for (int i = 0; !other && i < 20; ++i) {  // it takes the lock before it listens
        std::this_thread::sleep_for(100ms);
        other = connect_locally(path);
    }
    if (!other || send(other->get(), token.data(), token.size(), MSG_NOSIGNAL) < 0)
        return fail(ErrorKind::TimedOut, "quillmont runs already, but doesn't answer");
    return {};
}

}  // namespace

std::string activation_token() {
    for (const char* name : {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"})
        if (const char* token = std::getenv(name); token && *token) return token;
    return {};
}

Result<std::unique_ptr<Instance>> Instance::claim(const std::string& folder) {
    const std::string name = folder + "/quillmont.lock";
    OwnedFd lock(open(name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    struct stat facts{};
    if (!lock || fstat(lock.get(), &facts) != 0)
        return fail(Error::from_errno(errno).while_doing("open " + name));
    give_to_owner_of(OwnedFd(open(folder.c_str(), O_PATH | O_CLOEXEC)), lock);
    const std::string path =
        fmt::format("{}/Quillmont_{}.sock", ipc::runtime_folder(), facts.st_ino);
    if (flock(lock.get(), LOCK_EX | LOCK_NB) != 0) {
        if (errno != EWOULDBLOCK) return fail(Error::from_errno(errno).while_doing("lock " + name));
        TRY(hand_over(path));
        return nullptr;
    }
    OwnedFd socket = TRY(listen_locally(path));
    return std::unique_ptr<Instance>(new Instance(std::move(lock), path, std::move(socket)));
}

Instance::~Instance() {
    unlink(path_.c_str());
}

Task<std::string> Instance::next_start() {
    if (!watched_) watched_ = std::make_unique<Fd>(socket_.release());
    for (;;) {
        const auto start = co_await accept_client(watched_.get());
        if (!start) {
            co_await sleep(1s);
            continue;
        }
        std::array<uint8_t, 4096> room;
        const auto size = co_await timeout(1s, read_some(start->get(), room));
        co_return std::string(room.begin(), room.begin() + size.value_or(0));
    }
}

}  // namespace torvale
