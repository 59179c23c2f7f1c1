#include "ssh/session.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "base/byte_reader.h"

namespace torvale::ssh {
namespace {

using namespace std::chrono_literals;

constexpr auto kDoubt = 2s;     // until a silent server is asked for a sign of life
constexpr auto kPatience = 3s;  // for that

}  // namespace

// What its own task keeps.
struct Session::Connection {
    Connection(std::unique_ptr<Stream> below, Transport::Options options, Login l)
        : transport(std::move(below), std::move(options)),
          channels(transport),
          login(std::move(l)) {}

    static Task<> run(std::shared_ptr<Connection> self) {
        struct End {
            Connection& connection;
            Error error{ErrorKind::BrokenPipe, "the connection was closed"};

            ~End() {
                connection.failure = error;
                connection.channels.fail_all(error);
                connection.changed.wake_all();
            }
        } end{*self};
        const auto ended = co_await try_both(
            try_both(self->transport.write_messages(), self->read_messages()), self->watch());
        end.error = ended.error();
        if (end.error.kind == ErrorKind::UnexpectedEof)  // which is no end of the streams inside
            end.error = {ErrorKind::ConnectionReset, "the server has closed the connection"};
    }

    Task<Result<>> read_messages() {
        CO_TRY(co_await transport.begin());
        CO_TRY(co_await log_in());
        is_ready = true;
        changed.wake_all();
        for (unsigned round = 1;; ++round) {
            CO_TRY(channels.take(CO_TRY(co_await transport.read())));
            if (round % 32 == 0) co_await Yield{};
        }
    }

    // Whoever asks for a channel would wait long for a server that has gone without a word. Streams
    // that are open wait on: it may only be the network that stands still.
    Task<Result<>> watch() {
        for (;;) {
            while (last_asked <= transport.last_heard())
                co_await asked.wait();
            const auto since = last_asked;
            co_await sleep(since + kDoubt - Clock::now());
            if (transport.last_heard() >= since) continue;
            channels.ask_for_life();
            co_await sleep(kPatience);
            while (transport.last_heard() < since) {
                is_silent = true;
                changed.wake_all();
                co_await sleep(kPatience);
            }
            is_silent = false;
        }
    }

    Task<> silence() {
        while (!is_silent)
            co_await changed.wait();
    }

    Writer login_request(std::string_view method) const {
        return std::move(
            Writer(Message::LoginRequest).text(login.user).text("ssh-connection").text(method));
    }

    // Whether the server lets this end in.
    Task<Result<bool>> ask(Writer request) {
        transport.send(std::move(request));
        for (;;) {
            const Buffer answer = CO_TRY(co_await transport.read());
            const auto kind = Message(answer.data()[0]);
            if (kind != Message::LoginBanner) co_return kind == Message::LoginAccepted;
        }
    }

    Task<Result<>> log_in() {
        transport.send(std::move(Writer(Message::ServiceRequest).text("ssh-userauth")));
        const Buffer answer = CO_TRY(co_await transport.read());
        if (Message(answer.data()[0]) != Message::ServiceAccepted)
            co_return fail(ErrorKind::InvalidData, "the server said something out of turn");
        if (CO_TRY(co_await ask(login_request("none")))) co_return Result<>{};
        if (login.key && CO_TRY(co_await show_key())) co_return Result<>{};
        if (!login.password.empty() &&
            CO_TRY(co_await ask(std::move(login_request("password").byte(0).text(login.password)))))
            co_return Result<>{};
        co_return fail(ErrorKind::PermissionDenied, "unable to authenticate");
    }

    // Servers name methods of signing that they then don't accept, so the next one is tried too.
    Task<Result<bool>> show_key() {
        const auto methods = CO_TRY(signature_methods());
        for (const std::string& method : methods) {
            Writer request = login_request("publickey");
            request.byte(1).text(method).text(login.key->public_key());
            const std::vector<uint8_t> asked_for = request.take();
            Writer covered;
            covered.text(transport.session()).bytes(asked_for);
            const auto signature = CO_TRY(login.key->sign(covered.take(), method));
            Writer signed_request;
            signed_request.bytes(asked_for);
            if (CO_TRY(co_await ask(std::move(signed_request.text(signature))))) co_return true;
        }
        co_return false;
    }

    Result<std::vector<std::string>> signature_methods() const {
        std::vector<std::string> methods = login.key->methods();
        if (methods.size() == 1) return methods;
        if (transport.knows_signature(methods.front())) return methods;
        if (!transport.knows_signature(methods.back()) && transport.knows_signature("ssh-rsa"))
            return fail(ErrorKind::Other,
                        "the server accepts only SHA-1 RSA signatures, which are not supported");
        return std::vector{methods.back()};
    }

    Transport transport;
    Channels channels;
    const Login login;
    WaitList changed;
    WaitList asked;
    Clock::time_point last_asked{};
    std::optional<Error> failure;
    bool is_ready = false;
    bool is_silent = false;
};

Session::Session(std::shared_ptr<Connection> connection, const TaskScope& scope)
    : connection_(std::move(connection)), over_(scope.token().child()) {
    scope.with_token(over_).start_until_cancelled(Connection::run(connection_));
}

Task<Result<std::shared_ptr<Session>>> Session::begin(std::unique_ptr<Stream> below,
                                                      Transport::Options options, Login login,
                                                      TaskScope scope) {
    const auto connection =
        std::make_shared<Connection>(std::move(below), std::move(options), std::move(login));
    std::shared_ptr<Session> session(new Session(connection, scope));
    while (!connection->is_ready && !connection->failure)
        co_await connection->changed.wait();
    if (connection->failure) co_return fail(*connection->failure);
    co_return session;
}

bool Session::is_open() const {
    return !is_leaving_ && !connection_->failure && !connection_->is_silent;
}

Task<Result<std::unique_ptr<Stream>>> Session::connect(Address to) {
    connection_->last_asked = Clock::now();
    connection_->asked.wake_all();
    auto opened = co_await race(connection_->channels.open(std::move(to), shared_from_this()),
                                connection_->silence());
    if (opened.index() == 0) co_return std::get<0>(std::move(opened));
    co_return fail(ErrorKind::TimedOut, "the server has fallen silent");
}

}  // namespace torvale::ssh
