/*
 * Lets one process for each folder be the running instance, by a lock on a file, and lets later
 * starts hand it their activation token over a local socket. claim() tries the lock until it gets
 * it, the holder answers or the time is up; null means that another instance has taken over the
 * start. The holder then loops on next_start() and answers each start it has dealt with.
 */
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

constexpr auto kPatience = 12s;  // with a process that ends
constexpr auto kBetweenTries = 100ms;

// Tells the process that has the lock, once it listens. That is done only once: one of an earlier
// version shows its window each time, and never answers.
class HandOver {
  public:
    explicit HandOver(std::string path) : path_(std::move(path)) {}

    // Connects anew at each try until the token is sent, then only waits for the answer on that
    // connection.
    bool is_answered() {
        if (!is_told()) tell();
        char answer = 0;
        return is_told() && recv(other_.get(), &answer, 1, 0) == 1;
    }
    bool is_told() const { return bool(other_); }

  private:
    void tell() {
        const std::string token = activation_token();
        auto other = connect_locally(path_);
        if (!other || send(other->get(), token.data(), token.size(), MSG_NOSIGNAL) < 0) return;
        // Marks the end of the token, also of an empty one, while the answer can still come back.
        shutdown(other->get(), SHUT_WR);
        other_ = *std::move(other);
    }

    const std::string path_;
    OwnedFd other_;
};

}  // namespace

std::string activation_token() {
    for (const char* name : {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"})
        if (const char* token = std::getenv(name); token && *token) return token;
    return {};
}

Result<std::unique_ptr<Instance>> Instance::claim(const std::string& folder) {
    const std::string name = folder + "/quillmont.lock";
    // Must not be inherited by child processes: one that kept the descriptor open would keep the
    // lock after this process has ended.
    OwnedFd lock(open(name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    struct stat facts{};
    if (!lock || fstat(lock.get(), &facts) != 0)
        return fail(Error::from_errno(errno).while_doing("open " + name));
    give_to_owner_of(OwnedFd(open(folder.c_str(), O_PATH | O_CLOEXEC)), lock);
    // The inode number ties the socket to the lock file: with inode 42 it is Quillmont_42.sock.
    const std::string path =
        fmt::format("{}/Quillmont_{}.sock", ipc::runtime_folder(), facts.st_ino);
    HandOver other(path);
    const auto end = std::chrono::steady_clock::now() + kPatience;
    while (flock(lock.get(), LOCK_EX | LOCK_NB) != 0) {
        if (errno != EWOULDBLOCK) return fail(Error::from_errno(errno).while_doing("lock " + name));
        if (other.is_answered()) return nullptr;
        if (std::chrono::steady_clock::now() > end) {
            // A process that was told but hasn't answered within 12 s still counts as having taken
            // over.
            if (other.is_told()) return nullptr;
            return fail(ErrorKind::TimedOut, "quillmont runs already, but doesn't answer");
        }
        std::this_thread::sleep_for(kBetweenTries);
    }
    // Only the holder of the lock gets here, so no two instances listen at the same path.
    OwnedFd socket = TRY(listen_locally(path));
    return std::unique_ptr<Instance>(new Instance(std::move(lock), path, std::move(socket)));
}

Instance::~Instance() {
    // Runs before the members are destroyed, so the path goes while the lock is still held and no
    // successor can have made its own socket there.
    unlink(path_.c_str());
}

void Instance::Start::answer() const {
    (void)send(from->get(), "1", 1, MSG_NOSIGNAL);
}

Task<Instance::Start> Instance::next_start() {
    if (!watched_) watched_ = std::make_unique<Fd>(socket_.release());
    for (;;) {
        auto start = co_await accept_client(watched_.get());
        if (!start) {
            // Keeps an accept that goes on failing from turning into a busy loop.
            co_await sleep(1s);
            continue;
        }
        std::array<uint8_t, 4096> room;
        // A client that sends nothing holds up the others for 1 s at most. It still counts as a
        // start, with an empty token.
        const auto size = co_await timeout(1s, read_some(start->get(), room));
        co_return Start{{room.begin(), room.begin() + size.value_or(0)}, *std::move(start)};
    }
}

}  // namespace torvale
