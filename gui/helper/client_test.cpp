/*
 * Plays the helper's surroundings inside a temporary folder and checks what HelperClient and
 * install_helper make of them. A loopback listener, its port written to a file there, sends canned
 * replies to the client, and start() turns the result into a string to compare. A shell script in
 * place of pkexec supplies the exit codes and messages that install_helper has to tell apart.
 */
#include "helper/client.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <filesystem>

#include "async/fd.h"
#include "async/fd_io.h"
#include "async/race.h"
#include "async/runtime.h"
#include "helper/install.h"
#include "platform/local_socket.h"
#include "platform/testing.h"

namespace torvale {
namespace {

// Listens where the client looks for the service.
std::unique_ptr<Fd> listen_as_service(const testing::TemporaryFolder& folder) {
    LoopbackListener listener = LoopbackListener::open().value();
    folder.write("Port", std::to_string(listener.port) + "\n");
    // The socket leaves the listener here, so it stays open when the listener goes out of scope.
    return std::make_unique<Fd>(listener.socket.release());
}

Task<> answer(Fd* listener, std::string reply) {
    const auto connection = (co_await accept_client(listener)).value();
    // The request is read once and not looked at: the reply is the same whatever the client asks.
    std::array<uint8_t, 4096> request;
    (void)co_await read_some(connection.get(), request);
    (void)co_await send_all(connection.get(), as_bytes(reply));
    // Ends the stream after the reply, which lets the client notice a body that is too short
    // instead of waiting for the rest.
    shutdown(connection->get(), SHUT_WR);
    // Outlasts the client, because start() reads the client's side of the race and this task must
    // not finish first.
    co_await sleep(std::chrono::minutes(1));
}

// What the client makes of the reply: the process's number, or the error.
Task<std::string> start(const testing::TemporaryFolder* folder, std::string token,
                        std::string reply) {
    const auto listener = listen_as_service(*folder);
    HelperClient client({.own_folder = folder->path, .runtime_folder = folder->path});
    auto answered = answer(listener.get(), std::move(reply));
    const auto first = co_await race(client.start("", std::move(token)), std::move(answered));
    const auto& started = std::get<0>(first);
    if (started) co_return std::to_string(started->pid);
    co_return std::to_string(started.error().os_code) + " " + started.error().text();
}

TEST(HelperClient, BelievesOnlyWhatMakesSense) {
    const std::string token(32, 'a');
    const std::string good = R"({"sessionId":")" + token + R"(","pid":7})";
    const std::string dead = R"({"sessionId":")" + token + R"(","pid":0})";
    const std::string refused =
        R"({"code":"processLaunchFailed","message":"no","details":{"osError":13}})";
    // The stated length fits the body given here; the cut reply below breaks that on purpose. Its
    // head takes 39 bytes, so cutting at 60 leaves 21 of the promised 56.
    const auto reply = [](const std::string& status, const std::string& body) {
        return "HTTP/1.1 " + status + "\r\ncontent-length: " + std::to_string(body.size()) +
               "\r\n\r\n" + body;
    };
    // The leading 0 is the error's os_code; the launch failure below has 13 there, the osError of
    // its details.
    const std::string invalid =
        "0 HelperException(invalidResponse, Helper returned an invalid start response, ";
    const std::string failed = "0 HelperException(transportError, Helper start request failed, ";
    struct Case {
        std::string reply, outcome;
    };
    const testing::TemporaryFolder folder;
    for (const Case& c : std::initializer_list<Case>{
             {reply("200 OK", good), "7"},
             {reply("200 OK", dead), invalid + dead + ")"},
             {reply("200 OK", "x"), invalid + "x)"},
             {reply("500 No", refused),
              R"(13 HelperException(processLaunchFailed, no, {"osError":13}))"},
             {reply("502 No", ""), failed + "Helper start returned HTTP 502)"},
             {reply("200 OK", good).substr(0, 60), failed + "early eof)"},
             {"SSH-2.0", failed + "malformed response head)"}})
        EXPECT_EQ(Runtime().run(start(&folder, token, c.reply)), c.outcome);
}

TEST(HelperClient, NeedsAManifestAndAService) {
    const testing::TemporaryFolder folder;
    HelperClient client({.own_folder = folder.path, .runtime_folder = folder.path});
    const auto readiness = [&] { return Runtime().run(client.readiness()); };
    // No hash, one that is too short, and broken JSON all count as no manifest.
    for (const char* manifest : {"{}", R"({"coreSha256": "ABC"})", "["}) {
        folder.write("manifest.json", manifest);
        EXPECT_EQ(readiness(), HelperReadiness::ManifestMissing) << manifest;
    }
    // A hash of 64 hex digits satisfies the client; since nothing listens, the service is what is
    // missing now.
    folder.write("manifest.json", R"({"coreSha256": ")" + std::string(64, 'a') + "\"}");
    EXPECT_EQ(readiness(), HelperReadiness::NotReady);
    // The same client must notice the change, so it may not rely on the good manifest it saw
    // before.
    folder.write("manifest.json", "{}");  // with another version
    EXPECT_EQ(readiness(), HelperReadiness::ManifestMissing);
}

TEST(Installation, TellsARefusalFromAQuestionThatNobodyHasSeen) {
    const testing::TemporaryFolder folder;
    // A good manifest without a service takes install_helper past its early exits to pkexec.
    folder.write("manifest.json", R"({"coreSha256": ")" + std::string(64, 'a') + "\"}");
    const std::string pkexec = std::string(folder.path) + "/pkexec";
    HelperClient client({.own_folder = folder.path, .runtime_folder = folder.path});
    const auto install = [&] { return Runtime().run(install_helper(&client, pkexec)); };
    EXPECT_EQ(install().state, HelperState::NobodyAsks);  // there is no such program

    struct Case {
        const char* script;
        HelperState state;
        const char* reason = "";
    };
    // 127 stands for two outcomes here, and the message decides which. No script exits with 0, so
    // none of these cases gets as far as waiting for the service.
    for (const Case& c : std::initializer_list<Case>{
             {"echo 'Error executing command as another user: No authentication agent found.' >&2\n"
              "exit 127",
              HelperState::NobodyAsks},
             {"echo 'Error getting authority: Error initializing authority: Could not connect' "
              ">&2\n"
              "exit 127",
              HelperState::NobodyAsks},
             {"echo 'Error executing command as another user: Not authorized' >&2\nexit 127",
              HelperState::Refused},
             {"exit 126", HelperState::Refused},
             {"exit 78", HelperState::InsecureFolder},
             {"printf 'Error: copy it\n\nCaused by:\n    No space\n' >&2\nexit 1",
              HelperState::Failed, "No space"}}) {
        folder.write("pkexec", std::string("#!/bin/sh\n") + c.script + "\n");
        std::filesystem::permissions(pkexec, std::filesystem::perms::owner_all);
        const auto [state, reason] = install();
        EXPECT_EQ(state, c.state) << c.script;
        EXPECT_EQ(reason, c.reason);
    }
}

}  // namespace
}  // namespace torvale
