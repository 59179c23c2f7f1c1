/*
 * Talks to the helper service by HTTP on the loopback address: whether it fits this program, to
 * start and stop a core, and how a core has ended. Each request goes through HelperClient::ask,
 * which reads the port, connects, checks whose program listens, and only then sends. start and
 * stop turn the reply into a record or a HelperRefusal with read_reply, then check that it is
 * about their own session. readiness first needs the digest from the manifest, then lets
 * find_fault compare the service with what came with this program. Reads of the port, the manifest
 * and the programs go through run_blocking, to keep them off the coroutines' thread.
 */
#include "helper/client.h"

#include <fmt/format.h>
#include <netinet/in.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <utility>

#include "async/fd.h"
#include "async/fd_io.h"
#include "async/race.h"
#include "async/runtime.h"
#include "base/number.h"
#include "base/text.h"
#include "http_head/head.h"
#include "ipc/handshake.h"
#include "json/json.h"
#include "log/log.h"
#include "platform/files.h"
#include "platform/helper_port.h"
#include "platform/socket_owner.h"

namespace torvale {

// Made by ask, which has already checked the body against its content-length.
struct HelperReply {
    http::ResponseHead head;
    std::string body;

    // The service's version is its only one, or it has none.
    std::string_view version() const {
        // Stays "null" unless exactly one header matches, so two of them count as none even if
        // they are equal. The view may point into the headers: don't keep it longer than the
        // reply.
        std::string_view found = "null";
        size_t count = 0;
        for (const auto& [name, value] : head.headers)
            if (equal_ignoring_case(name, ipc::kHelperVersionHeader)) found = value, ++count;
        return count == 1 ? found : "null";
    }
};

namespace {

using namespace std::chrono_literals;

// Bounds the connection alone. The limit given to ask then bounds sending and reading together, so
// a start may take 15.3 seconds after the port has been read.
constexpr auto kConnectLimit = 300ms;
constexpr auto kPingLimit = 2s;
constexpr auto kStartLimit = 15s;
constexpr auto kStopLimit = 6s;
// Counts head and body together. The manifest is read with the same limit.
constexpr size_t kMostReply = 64 * 1024;

// Makes an error of kind Other with a HelperRefusal as its cause, so that callers can tell
// refusals apart by code. Details of "null" mean that there are none.
std::unexpected<Error> refuse(std::string code, std::string message, std::string details = "null") {
    return fail({ErrorKind::Other, std::make_shared<HelperRefusal>(
                                       std::move(code), std::move(message), std::move(details))});
}

std::unexpected<Error> refuse_token() {
    return refuse("invalidSessionId", "Core session ID must be 128-bit lowercase hexadecimal");
}

std::unexpected<Error> refuse_reply(std::string_view operation, const HelperReply& reply) {
    return refuse("invalidResponse",
                  fmt::format("Helper returned an invalid {} response", operation), reply.body);
}

// What the service says that it has done, or why it hasn't.
template <class Record>
Result<Record> read_reply(std::string_view operation, const Result<HelperReply>& reply) {
    if (!reply)
        return refuse("transportError", fmt::format("Helper {} request failed", operation),
                      reply.error().text());
    const uint16_t status = reply->head.status;
    // Only 200 can succeed, and a body that doesn't read as the record is then an invalidResponse.
    // Another 2xx, such as 204, is an unexpectedStatus. For the rest the body should be a
    // HelperFailure, whose code and message are passed on; if it isn't one, as with a 500 in plain
    // text, the result is a transportError with the status in its details.
    if (status == 200) {
        if (auto record = json::read<Record>(reply->body)) return *std::move(record);
        return refuse_reply(operation, *reply);
    }
    const std::string told = fmt::format("Helper {} returned HTTP {}", operation, status);
    if (status / 100 == 2) return refuse("unexpectedStatus", told, reply->body);
    const auto failure = json::read<ipc::HelperFailure>(reply->body);
    if (!failure)
        return refuse("transportError", fmt::format("Helper {} request failed", operation), told);
    auto refusal = refuse(failure->code, failure->message,
                          failure->details ? json::write(*failure->details) : "null");
    // Kept in the error itself too, so that callers needn't parse it out of the details.
    if (failure->details) refusal.error().os_code = failure->details->os_error;
    return refusal;
}

std::string get(std::string_view target) {
    // Closing the connection is part of the protocol here: exchange takes the end of the stream
    // for the end of the reply.
    return fmt::format("GET {} HTTP/1.1\r\nhost: 127.0.0.1\r\nconnection: close\r\n\r\n", target);
}

std::string post(std::string_view path, const std::string& body) {
    return fmt::format(
        "POST {} HTTP/1.1\r\nhost: 127.0.0.1\r\nconnection: close\r\ncontent-type: "
        "application/json\r\ncontent-length: {}\r\n\r\n{}",
        path, body.size(), body);
}

Task<Result<std::unique_ptr<Fd>>> connect_to(uint16_t port) {
    // Non-blocking, so that connect returns at once and the wait can be given up at the time
    // limit. Close-on-exec keeps the socket from programs that this one starts.
    const int descriptor = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (descriptor < 0) co_return fail_errno(errno);
    auto socket = std::make_unique<Fd>(descriptor);
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const auto* generic = reinterpret_cast<const sockaddr*>(&address);
    if (connect(socket->get(), generic, sizeof address) != 0) {
        // EINPROGRESS is the usual answer of a non-blocking socket. That it becomes writable says
        // only that the attempt is over; SO_ERROR tells how, with 0 for success.
        if (errno != EINPROGRESS) co_return fail_errno(errno);
        co_await socket->writable();
        int code = 0;
        socklen_t size = sizeof code;
        getsockopt(socket->get(), SOL_SOCKET, SO_ERROR, &code, &size);
        if (code) co_return fail_errno(code);
    }
    co_return socket;
}

Task<Result<std::string>> exchange(Fd* socket, std::string request) {
    CO_TRY(co_await send_all(socket, as_bytes(request)));
    std::string reply;
    std::array<uint8_t, 4096> room;
    // A count of 0 means that the other side has closed, which ends the reply.
    while (const size_t count = CO_TRY(co_await read_some(socket, room))) {
        reply.append(as_text(Bytes(room).first(count)));
        // Checked after each piece, so the text can pass the limit by at most one piece of 4096
        // bytes before it is refused. Exactly 64 KiB is still accepted.
        if (reply.size() > kMostReply) co_return fail(ErrorKind::InvalidData, "endless reply");
    }
    co_return reply;
}

bool have_equal_content(const std::string& a, const std::string& b) {
    // Reads both files whole. If either can't be read the answer is false, as an error never
    // equals a content.
    const auto content = read_file(a, UINT64_MAX);
    return content && read_file(b, UINT64_MAX) == *content;
}

}  // namespace

std::string HelperRefusal::text() const {
    return fmt::format("HelperException({}, {}, {})", code, message, details);
}

// The port is read each time, as the service may have been started again.
Task<Result<HelperReply>> HelperClient::ask(std::string request, Clock::duration limit) {
    const uint16_t port = CO_TRY(co_await run_blocking(
        [folder = places_.runtime_folder] { return read_helper_port(folder); }));
    const auto socket = CO_TRY(co_await timeout(kConnectLimit, connect_to(port)));
    // Any program may listen there once the service has gone.
    const auto listener = find_listener({IpAddress{.bytes = {127, 0, 0, 1}}, port});
    // The connection is open by now, but nothing has been sent on it. A request may hold a session
    // token, so this check has to stay before the exchange. A listener that can't be found is
    // refused as well.
    if (!listener || listener->user != getuid())
        co_return fail(ErrorKind::PermissionDenied, "another user's program listens there");

    std::string text = CO_TRY(co_await timeout(limit, exchange(socket.get(), std::move(request))));
    const size_t end = http::find_head_end(text, 0);
    HelperReply reply{CO_TRY(http::parse_head<http::ResponseHead>(text.substr(0, end))),
                      text.substr(end)};
    const auto length = reply.head.headers.find("content-length");
    // The end of the stream doesn't prove that the whole reply came, so a content-length is
    // required and has to match exactly. A reply without one fails even if it is complete.
    if (!length || parse_number<uint64_t>(*length) != reply.body.size())
        co_return fail(ErrorKind::UnexpectedEof);
    co_return reply;
}

Task<HelperReadiness> HelperClient::readiness(std::optional<Clock::duration> limit,
                                              bool is_expected) {
    // Each time, as a new version may have taken the place of the one that began with this program.
    auto digest =
        co_await run_blocking([folder = places_.own_folder] { return read_core_digest(folder); });
    if (!digest) {
        if (is_expected) log_warning("Core manifest is missing or invalid");
        co_return HelperReadiness::ManifestMissing;
    }
    auto asked = find_fault(*std::move(digest));
    // `limit` covers all of find_fault, with its comparison of files. Without it only the limits
    // within ask apply.
    const auto fault =
        limit ? co_await timeout(*limit, std::move(asked)) : co_await std::move(asked);
    // Three outcomes: an error means that no usable answer came, a text says what doesn't fit, and
    // an empty text is the only one that counts as ready.
    if (fault && fault->empty()) co_return HelperReadiness::Ready;
    if (!is_expected) co_return HelperReadiness::NotReady;
    // Looked up only to choose the log entry. No answer and no service installed is plain
    // information; an answer that doesn't fit, or silence from an installed service, is a warning.
    const bool is_there =
        co_await run_blocking([places = places_] { return is_installed(places); });
    if (!fault && !is_there)
        log_info("no helper service is installed for this user");
    else
        log_warning("{}", fault ? *fault : "helper ping failed: " + fault.error().text());
    co_return HelperReadiness::NotReady;
}

// What is wrong with the service that runs; empty: nothing.
Task<Result<std::string>> HelperClient::find_fault(std::string digest) {
    const HelperReply reply = CO_TRY(co_await ask(get("/ping?coreSha256=" + digest), kPingLimit));
    const std::string_view version = reply.version();
    // The failure's code is looked at before the version, so a digest mismatch is reported as such
    // whatever the version. Only for another conflict does the version decide between the two
    // remaining texts.
    if (reply.head.status == 409) {
        const auto failure = json::read<ipc::HelperFailure>(reply.body);
        if (failure && failure->code == "coreSha256Mismatch")
            co_return "Helper Core SHA256 mismatch";
        if (version == ipc::kHelperVersion) co_return "helper could not access the Core executable";
        co_return fmt::format("helper returned an unrecognized conflict (protocol {})", version);
    }
    if (reply.head.status != 200)
        co_return fmt::format("helper ping returned HTTP {} (protocol {})", reply.head.status,
                              version);
    // Comes before the body is looked at, since its meaning as a path belongs to this version of
    // the protocol.
    if (version != ipc::kHelperVersion)
        co_return fmt::format("helper protocol mismatch: {}", version);
    const std::string installed = places_.installed_folder + "/" + ipc::kHelperProgram;
    if (trim(reply.body) != installed) co_return "helper executable path mismatch";
    // Left to the end because it reads both programs whole. It finds an installed copy that has
    // the right version and path but isn't the packaged one.
    const bool is_current = co_await run_blocking(
        [installed, packaged = places_.own_folder + "/" + ipc::kHelperProgram] {
            return have_equal_content(installed, packaged);
        });
    co_return is_current ? "" : "helper copy differs from the packaged helper";
}

std::optional<std::string> other_owner(const HelperPlaces& places) {
    struct stat port{};  // which the service writes as its owner
    // The owner of the Port file is the user for whom the service works. Without the file, or if
    // it is this user's own, there is nobody else to name.
    if (stat((places.runtime_folder + "/Port").c_str(), &port) != 0 || port.st_uid == getuid())
        return {};
    std::array<char, 4096> room;
    passwd entry{}, *found = nullptr;
    // The name that is found lies in `room`, so it is copied into the result before that goes. A
    // user without an entry is given by number, such as "1001".
    getpwuid_r(port.st_uid, &entry, room.data(), room.size(), &found);
    return found ? found->pw_name : std::to_string(port.st_uid);
}

bool is_installed(const HelperPlaces& places) {
    // A missing Port file counts as nobody else's, so a service that is installed but has never
    // run passes.
    return std::filesystem::exists(places.installed_folder) && !other_owner(places);
}

std::optional<std::string> read_core_digest(const std::string& own_folder) {
    struct Manifest {
        std::string digest;

        void describe(json::Record& record) { record("coreSha256", digest); }
    };
    const auto text = read_file(own_folder + "/manifest.json", kMostReply);
    const auto manifest = text ? json::read<Manifest>(*text) : fail(text.error());
    // A SHA-256 digest is 32 bytes, hence 64 digits. Upper case is refused too. As only these
    // characters pass, the digest can go into the query of the ping as it is.
    if (!manifest || manifest->digest.size() != 64 ||
        manifest->digest.find_first_not_of("0123456789abcdef") != std::string::npos)
        return {};
    return manifest->digest;
}

Task<Result<ipc::HelperStarted>> HelperClient::start(std::string address, std::string token) {
    if (!ipc::is_session_token(token)) co_return refuse_token();
    // The address is moved, but the token is copied, because the reply is compared with it below.
    const std::string body = json::write(ipc::HelperStart{std::move(address), token});
    const auto reply = co_await ask(post("/start", body), kStartLimit);
    auto started = CO_TRY(read_reply<ipc::HelperStarted>("start", reply));
    // read_reply has succeeded here, so there is a reply to take the body from. One that names
    // another session, or has a process ID of 0, is no proof that this core runs.
    if (started.session_id != token || started.pid == 0) co_return refuse_reply("start", *reply);
    co_return started;
}

Task<Result<>> HelperClient::stop(std::string token) {
    if (!ipc::is_session_token(token)) co_return refuse_token();
    const auto reply = co_await ask(post("/stop", json::write(ipc::HelperStop{token})), kStopLimit);
    // Looked at before read_reply, which would read the body of a 409 as a HelperFailure. Without
    // a reason in it, the reply still goes that way.
    if (reply && reply->head.status == 409) {
        const auto refused = json::read<ipc::HelperStopped>(reply->body);
        if (refused && refused->reason)
            co_return refuse(*refused->reason, "Helper refused to stop the requested Core session");
    }
    const auto stopped = CO_TRY(read_reply<ipc::HelperStopped>("stop", reply));
    // Two answers mean that the core is over: stopped without a reason, or not stopped because of
    // "notRunning". Stopped together with a reason contradicts itself and is refused as invalid.
    const bool is_over = stopped.stopped ? !stopped.reason : stopped.reason == "notRunning";
    if (stopped.session_id != token || !is_over) co_return refuse_reply("stop", *reply);
    co_return Result<>{};
}

Task<std::optional<std::string>> HelperClient::core_end() {
    const auto reply = co_await ask(get("/logs"), kPingLimit);
    if (!reply || reply->head.status != 200) co_return std::nullopt;
    std::string_view said, last;  // the last two lines
    // Each line pushes the one before it into `said`: after a, b and c, `said` is b and `last` is
    // c. Both point into the reply's body, which lives until the end of this call.
    for (const std::string_view line : Split(reply->body, '\n'))
        said = std::exchange(last, line);
    if (!last.starts_with(ipc::kCoreEnded)) co_return std::nullopt;
    std::string end(last.substr(ipc::kCoreEnded.size()));
    // The line before the end counts as the core's last words only if the service didn't write it
    // itself. If the last line goes on with " with code 1" after the prefix and the core said "no
    // device" before, the result is " with code 1, after saying: no device".
    const bool is_of_core = !said.starts_with(ipc::kCoreEnded) && !said.starts_with("Helper ");
    if (!said.empty() && is_of_core) end += fmt::format(", after saying: {}", said);
    co_return end;
}

}  // namespace torvale
