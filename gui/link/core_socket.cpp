/*
 * Listens on a local socket and returns the first client that completes the handshake. `accept`
 * keeps one task waiting for a connection and one more for each client that is still proving
 * itself, all in one set. Each task ends in a `Step`, which tells the loop what to start next.
 */
#include "link/core_socket.h"

#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <utility>

#include "async/fd_io.h"
#include "async/race.h"
#include "async/task_set.h"
#include "ipc/endpoint.h"
#include "ipc/frame.h"
#include "ipc/handshake.h"
#include "log/log.h"
#include "platform/local_socket.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

// For the handshake as a whole, not for each message of it.
constexpr auto kHandshakeLimit = 5s;

template <class Message>
Task<Result<Message>> read_message(Fd* core, const char* otherwise) {
    std::array<uint8_t, 4> header;
    CO_TRY(co_await read_exactly(core, header));
    // The length must be exactly that of `Message`, and is checked before any of the body is read.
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
    // While `is_proven` is false, an error here is the listener's and ends `accept`. Otherwise it
    // concerns one client, and the others go on.
    Result<CoreLink> client;
    bool is_proven = false;
};

Task<Step> next_client(Fd* listener) {
    for (;;) {
        auto client = co_await accept_client(listener);
        if (!client) co_return Step{fail(std::move(client).error())};
        ucred peer{};
        socklen_t size = sizeof peer;
        getsockopt((*client)->get(), SOL_SOCKET, SO_PEERCRED, &peer, &size);
        if (peer.uid == getuid() || peer.uid == 0)
            co_return Step{CoreLink{*std::move(client), peer.pid}};
        log_warning("a client of another user was sent away uid={}", peer.uid);
    }
}

// Owns the link while `shake_hands` borrows its socket, so a client that fails is dropped with
// this task.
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
    const auto endpoint = TRY(ipc::read_endpoint(address, ipc::runtime_folder()));
    const std::string& path = std::get<ipc::SocketPath>(endpoint).path;
    OwnedFd fd = TRY(listen_locally(path));
    return CoreSocket(path, std::make_unique<Fd>(fd.release()));
}

CoreSocket::~CoreSocket() {
    // Moving leaves `fd_` null, so a moved-from object doesn't remove the path that its successor
    // still listens on.
    if (fd_) unlink(path_.c_str());
}

Task<Result<CoreLink>> CoreSocket::accept(std::string token) {
    TaskSet<Step> steps;
    steps.start(next_client(fd_.get()));
    for (;;) {
        Step step = (co_await steps.next()).second;
        if (!step.is_proven) {
            steps.start(prove(CO_TRY(std::move(step.client)), token));
            // Started again at once, so the next client can connect while earlier ones are still
            // in their handshakes.
            steps.start(next_client(fd_.get()));
        } else if (step.client) {
            co_return std::move(step.client);
        }
    }
}

}  // namespace torvale
