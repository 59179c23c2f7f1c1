#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "account/account.h"
#include "account_service/service.h"
#include "async/runtime.h"
#include "base/base64.h"
#include "platform/testing.h"

namespace torvale {

inline constexpr const char* kEmail = "you@example.com";

// A computer, the service, and the way between them.
struct World {
    World() { service.add_user(kEmail, "correct horse"); }

    Task<Result<WebReply>> fetch(WebRequest request) {
        co_await sleep(std::chrono::milliseconds(50));
        if (!is_online) co_return fail({ErrorKind::NotConnected, std::make_shared<NotSent>("off")});
        http::RequestHead head{.method = request.method,
                               .target = request.url.substr(request.url.find("/api"))};
        for (const auto [name, value] : request.headers)
            head.headers.add(name, value);
        const http::Answer answer = service.answer(head, request.body);
        co_await sleep(std::chrono::milliseconds(50));
        if (service.requests.back() == loses_answer_to) {
            loses_answer_to.clear();
            co_return fail(ErrorKind::TimedOut);
        }
        co_return WebReply{answer.status, {}, answer.body};
    }

    std::unique_ptr<Account> start_program() {
        return std::make_unique<Account>(
            Service({"https://first", "https://second"}, preferences.get(),
                    [this](WebRequest request) { return fetch(std::move(request)); }),
            VaultFile(home, [this] { return Task<Result<std::string>>(keyring); }), "laptop");
    }

    std::vector<std::string> take_requests() { return std::exchange(service.requests, {}); }

    std::string all_files() const {
        std::string all;
        for (const auto& file : std::filesystem::recursive_directory_iterator(folder.path))
            if (file.is_regular_file())
                all += folder.read(std::filesystem::relative(file.path(), folder.path));
        return all;
    }

    testing::TemporaryFolder folder;
    std::shared_ptr<const Home> home = Home::open(folder.path).value();
    std::unique_ptr<PreferencesFile> preferences = PreferencesFile::open(home).value();
    AccountService service;
    Result<std::string> keyring = to_base64(std::vector<uint8_t>(32, 7));
    bool is_online = true;
    std::string loses_answer_to;  // once
};

void run_in_world(auto test) {
    World world;
    Runtime(0, Loop::Time::Virtual).run([](auto* test, World* world) -> Task<> {
        co_await (*test)(world);
    }(&test, &world));
}

}  // namespace torvale
