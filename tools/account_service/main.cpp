/*
 * Runs the account service on a loopback port and lets its user steer it by orders on standard
 * input. Two things go on side by side in one loop: serve_all() takes in clients, whose requests
 * answer() hands to the shared AccountService, while run() reads orders and has follow() change
 * that same service. Standard output tells of requests, mailed codes and the place of the puzzle's
 * gap. When the input ends, the tasks are cancelled and waited for.
 */
#include <fcntl.h>
#include <fmt/core.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "account_service/service.h"
#include "async/fd_io.h"
#include "async/runtime.h"
#include "async/task_scope.h"
#include "base/number.h"
#include "base/text.h"
#include "json/json.h"
#include "platform/files.h"

namespace torvale {
namespace {

// The orders listed here are those that follow() compares with, so the two have to be changed
// together.
constexpr const char* kHelp = R"(usage: account_service PORT

A small account service at http://127.0.0.1:PORT, to try the program with:

    QUILLMONT_SERVICE=http://127.0.0.1:PORT Quillmont

It does what its standard input says, line by line, and tells of the codes that it would mail:

    user EMAIL PASSWORD         there is such an account
    password EMAIL PASSWORD     was changed elsewhere, which signs out everywhere
    nodes FILE                  the nodes, as a JSON list
    routing FILE                the routing presets, as a JSON object
    token TEXT                  what the nodes let all computers in with
    devices N                   as many computers may be signed in
    open                        whoever signs in gets an account
    check on | off              a puzzle at each sign-in
    expire                      every token has to be renewed
    release VERSION             of the program, the newest
)";

json::Value read_json_file(const std::string& path) {
    const auto value = json::read<json::Value>(read_file(path, 64 << 20).value());
    return value.value();
}

// Spaces part the words, so a path or password can't contain one. An empty line does nothing,
// "check" takes whatever isn't "on" for off, and a number of devices that can't be read becomes 0,
// which lets no further device in.
void follow(AccountService& service, std::string_view order) {
    std::vector<std::string> words;
    for (const std::string_view word : Split(order, ' '))
        words.emplace_back(word);
    // Makes words[1] and words[2] exist whatever was typed: "open" becomes three words, two of
    // them empty. It has to come before what refers to words[0], as growing may move the words.
    words.resize(std::max<size_t>(words.size(), 3));
    const std::string& what = words[0];
    if (what == "user")
        service.add_user(words[1], words[2]);
    else if (what == "password")
        service.change_password(words[1], words[2]);
    else if (what == "nodes")
        service.nodes = read_json_file(words[1]);
    else if (what == "routing")
        service.routing = read_json_file(words[1]);
    else if (what == "token")
        service.device_token = words[1];
    else if (what == "devices")
        service.most_devices = parse_number<int64_t>(words[1]).value_or(0);
    else if (what == "open")
        service.is_open = true;
    else if (what == "check")
        service.wants_check = words[1] == "on";
    else if (what == "expire")
        service.expire_tokens();
    else if (what == "release")
        service.newest_version = words[1];
    else if (!what.empty())
        fmt::print(stderr, "unknown: {}\n", what);
}

Task<http::Answer> answer(AccountService* service, http::Request* request) {
    std::string body;
    // Without this header no body is awaited. One that can't be read counts as empty.
    if (request->head.headers.has("content-length"))
        body = (co_await request->read_body(1 << 20)).value_or("");
    http::Answer answer = service->answer(request->head, body);
    // The service has just put this request at the end of its list, and nothing is awaited in
    // between, so back() can't be that of another client.
    fmt::print("{} {}\n", service->requests.back(), answer.status);
    if (service->requests.back() == "POST /api/v1/captcha")
        fmt::print("the puzzle's piece belongs at {}\n", service->gap);
    // Into a pipe or a file, stdout is written in large blocks, and whoever waits there for a code
    // wouldn't see it yet.
    std::fflush(stdout);
    co_return answer;
}

Task<> serve_all(AccountService* service, Fd* listener, TaskScope scope) {
    for (;;) {
        auto client = co_await accept_client(listener);
        if (!client) continue;
        // A task for each client, so that a slow one doesn't hold up the next. After a failed
        // accept the loop simply tries again.
        scope.spawn_until_cancelled(http::serve(
            *std::move(client),
            [service](http::Request* request) { return answer(service, request); }, scope.token()));
    }
}

Task<> run(uint16_t port) {
    AccountService service;
    service.send_mail = [](std::string_view email, std::string_view code) {
        fmt::print("mail to {}: the code is {}\n", email, code);
    };
    Fd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // Lets the program start again at once on a port where old connections still linger.
    const int yes = 1;
    setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    if (bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener.get(), 64) != 0) {
        std::perror("account_service");
        co_return;
    }
    const auto tracker = std::make_shared<TaskTracker>();
    const TaskScope scope(Loop::here(), tracker, Token());
    scope.spawn_until_cancelled(serve_all(&service, &listener, scope));

    // The server runs in the same loop, so reading orders must not block it. The flag belongs to
    // the open file, which dup() shares, so it holds for input too.
    fcntl(STDIN_FILENO, F_SETFL, O_NONBLOCK);
    Fd input(dup(STDIN_FILENO));
    std::string orders;
    for (std::array<uint8_t, 4096> room;;) {
        // A failed read counts as the end of the input.
        const size_t count = (co_await read_some(&input, room)).value_or(0);
        if (count == 0) break;
        orders += as_text({room.data(), count});
        // One read may bring several lines or a part of one: of "open\ncheck o", the first line is
        // followed at once and "check o" waits for its rest.
        for (size_t end; (end = orders.find('\n')) != orders.npos; orders.erase(0, end + 1))
            follow(service, orders.substr(0, end));
    }
    // The tasks hold pointers to service and listener, so these may not go before the tasks have
    // ended.
    scope.token().cancel();
    co_await tracker->close_and_wait();
}

}  // namespace
}  // namespace torvale

int main(int count, char** arguments) {
    // A wrong number of arguments goes the same way as a port that can't be read: help on stderr
    // and exit status 2.
    const auto port = torvale::parse_number<uint16_t>(count == 2 ? arguments[1] : "");
    if (!port) return std::fputs(torvale::kHelp, stderr), 2;
    torvale::Runtime().run(torvale::run(*port));
}
