#include "link/core_socket.h"

#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <utility>

#include "async/fd_io.h"
#include "async/race.h"
#include "async/task_set.h"
#include "ipc/endpoint.h"
#include "ipc/frame.h"
#include "ipc/handshake.h"
#include "log/log.h"
#include "platform/owned_fd.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kHandshakeLimit = 5s;

Result<> make_private_folder(const std::string& path) {
    if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST)
        return fail(Error::from_errno(errno).while_doing("create " + path));
    struct stat found{};
    if (lstat(path.c_str(), &found) != 0) return fail_errno(errno);
    if (!S_ISDIR(found.st_mode) || found.st_uid != getuid() || (found.st_mode & 077))
        return fail(ErrorKind::PermissionDenied, path + " is open to other users");
    return {};
}

template <class Message>
Task<Result<Message>> read_message(Fd* core, const char* otherwise) {
    std::array<uint8_t, 4> header;
    CO_TRY(co_await read_exactly(core, header));
    if (header != *ipc::frame_header(sizeof(Message), sizeof(Message)))
        co_return fail(ErrorKind::InvalidData, otherwise);
    Message message;
    CO_TRY(co_await read_exactly(core, message));
    co_return message;
}

Task<Result<>> shake_hands(Fd* core, std::string token) {
    const auto opening =
        CO_TRY(co_await read_message<ipc::Nonce>(core, "it didn't open with a nonce"));
    const ipc::GuiHandshake handshake(token, opening);
    CO_TRY(co_await send_all(core, ipc::frame_of(handshake.answer())));
    const auto proof = CO_TRY(co_await read_message<ipc::Proof>(core, "it sent no proof"));
    if (!handshake.accepts(proof))
        co_return fail(ErrorKind::PermissionDenied, "it doesn't know the session token");
    co_return Result<>{};
}

// How `accept` goes on: with a client that has connected, or with one that has proved itself.
struct Step {
    Result<CoreLink> client;
    bool is_proven = false;
};

Task<Step> next_client(Fd* listener) {
    for (;;) {
        const int client = accept4(listener->get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (client >= 0) {
            CoreLink link{std::make_unique<Fd>(client)};
            ucred peer{};
            socklen_t size = sizeof peer;
            getsockopt(client, SOL_SOCKET, SO_PEERCRED, &peer, &size);
            link.pid = peer.pid;
            if (peer.uid == getuid() || peer.uid == 0) co_return Step{std::move(link)};
            log_warning("a client of another user was sent away uid={}", peer.uid);
        } else if (errno == EAGAIN) {
            co_await listener->readable();
        } else if (errno != EINTR && errno != ECONNABORTED) {
            co_return Step{fail_errno(errno)};
        }
    }
}

Task<Step> prove(CoreLink link, std::string token) {
    auto proven =
        co_await timeout(kHandshakeLimit, shake_hands(link.socket.get(), std::move(token)));
    if (proven) co_return Step{std::move(link), true};
    log_warning("a client was sent away that is no core of ours: {} pid={}", proven.error().text(),
                link.pid);
    co_return Step{fail(std::move(proven).error()), true};
}

}  // namespace

Result<CoreSocket> CoreSocket::listen(const std::string& address) {
    const std::string folder = ipc::runtime_folder();
    const auto endpoint = TRY(ipc::read_endpoint(address, folder));
    const auto* where = std::get_if<ipc::SocketPath>(&endpoint);
    sockaddr_un name{.sun_family = AF_UNIX};
    if (!where || where->path.empty() || where->path.size() >= sizeof name.sun_path)
        return fail(ErrorKind::InvalidInput, "no path for a socket: " + address);
    if (where->path.starts_with(folder + "/")) TRY(make_private_folder(folder));
    std::ranges::copy(where->path, name.sun_path);

    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    // Nobody can connect before the call to listen, so the mode is in force in time.
    if (!fd || bind(fd.get(), reinterpret_cast<sockaddr*>(&name), sizeof name) != 0 ||
        chmod(where->path.c_str(), 0600) != 0 || ::listen(fd.get(), SOMAXCONN) != 0)
        return fail(Error::from_errno(errno).while_doing("listen at " + where->path));
    return CoreSocket(where->path, std::make_unique<Fd>(fd.release()));
}

CoreSocket::~CoreSocket() {
    if (fd_) unlink(path_.c_str());
}

Task<Result<CoreLink>> CoreSocket::accept(std::string token) {
    TaskSet<Step> steps;
    steps.start(next_client(fd_.get()));
    for (;;) {
        Step step = (co_await steps.next()).second;
        if (!step.is_proven) {
            steps.start(prove(CO_TRY(std::move(step.client)), token));
            steps.start(next_client(fd_.get()));
        } else if (step.client) {
            co_return std::move(step.client);
        }
    }
}

}  // namespace torvale
