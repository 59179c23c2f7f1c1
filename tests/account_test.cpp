#include "account_test.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "account/explain.h"
#include "async/task_set.h"
#include "texts/account.h"

// The program's account against the small account service, in virtual time.
namespace torvale {
namespace {

// The lambdas stand as long as the tests in which they run.
// NOLINTBEGIN(cppcoreguidelines-avoid-capturing-lambda-coroutines)

using namespace std::chrono_literals;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using enum AccountPhase;

std::string code_of(const auto& result) {
    if (result) return "";
    const auto* refusal = result.error().template find<ServiceRefusal>();
    return refusal ? refusal->code : result.error().text();
}

TEST(Account, StaysSignedInAndKeepsItsSecrets) {
    run_in_world([](World* world) -> Task<> {
        {
            const auto account = world->start_program();
            co_await account->start();
            EXPECT_EQ(account->state->phase, SignedOut);
            EXPECT_EQ(code_of(co_await account->sign_in(kEmail, "wrong")), "INVALID_CREDENTIALS");
            EXPECT_EQ(account->state->phase, SignedOut);
            EXPECT_TRUE(co_await account->sign_in(" you@example.com ", "correct horse"));
            EXPECT_EQ(account->state->phase, Ready);
            EXPECT_EQ(account->state->email, kEmail);
            EXPECT_TRUE(account->state->bootstrap);
            co_await sleep(1s);
        }
        const auto& devices = world->service.users[kEmail].devices;
        EXPECT_EQ(devices.size(), 1);
        const std::string files = world->all_files();
        EXPECT_THAT(files, Not(HasSubstr(devices.begin()->second.token)));
        EXPECT_THAT(files, Not(HasSubstr("token")));
        EXPECT_THAT(files, Not(HasSubstr(kEmail)));

        const auto again = world->start_program();
        world->take_requests();
        co_await again->start();
        EXPECT_EQ(again->state->phase, Ready);
        EXPECT_EQ(again->state->credential, devices.begin()->second.token);
        EXPECT_THAT(world->take_requests(), ElementsAre("GET /api/v1/client/bootstrap"));
    });
}

TEST(Account, OfAnOpenServiceLastsWhenThatBeginsAnew) {
    run_in_world([](World* world) -> Task<> {
        for (const bool is_new : {true, false}) {
            world->service = AccountService();
            world->service.is_open = true;
            const auto account = world->start_program();
            co_await account->start();
            EXPECT_EQ(account->state->phase, is_new ? SignedOut : Ready);
            if (is_new) EXPECT_TRUE(co_await account->sign_in("guest@example.com", "any"));
            EXPECT_EQ(account->state->email, "guest@example.com");
            co_await sleep(1s);
        }
    });
}

TEST(Account, SignsUpAndResetsThePasswordWithMailedCodes) {
    run_in_world([](World* world) -> Task<> {
        std::string code;
        world->service.send_mail = [&](auto, std::string_view mailed) { code = mailed; };
        const auto account = world->start_program();
        co_await account->start();
        const auto get_code = [&](CheckPurpose purpose, const char* email) -> Task<Result<>> {
            const json::Value puzzle = CO_TRY(co_await account->get_check(purpose));
            CheckAnswer answer{.id = *puzzle.find<std::string>("captcha_id"), .track = {{}, {}}};
            EXPECT_EQ(code_of(co_await account->pass_check(answer)), "CAPTCHA_FAILED");
            const json::Value next = CO_TRY(co_await account->get_check(purpose));
            answer.id = *next.find<std::string>("captcha_id");
            answer.x = world->service.gap;
            const std::string check = CO_TRY(co_await account->pass_check(answer));
            co_return co_await account->send_code(purpose, email, check);
        };
        EXPECT_TRUE(co_await get_code(CheckPurpose::SignUp, "new@example.com"));
        SignUp form{.email = "new@example.com", .code = "000000x", .password = "long enough"};
        EXPECT_EQ(code_of(co_await account->sign_up(form)), "CODE_INVALID");
        form.code = code;
        EXPECT_TRUE(co_await account->sign_up(form));
        EXPECT_EQ(account->state->phase, Ready);
        EXPECT_TRUE(account->state->credential);
        co_await account->sign_out();
        EXPECT_EQ(account->state->phase, SignedOut);
        EXPECT_FALSE(account->state->was_signed_out);
        EXPECT_THAT(world->service.users["new@example.com"].devices, IsEmpty());

        EXPECT_TRUE(co_await get_code(CheckPurpose::ResetPassword, kEmail));
        EXPECT_TRUE(co_await account->reset_password(kEmail, code, "another one"));
        EXPECT_EQ(code_of(co_await account->sign_in(kEmail, "correct horse")),
                  "INVALID_CREDENTIALS");
        EXPECT_TRUE(co_await account->sign_in(kEmail, "another one"));
    });
}

TEST(Account, RenewsAnExpiredTokenOnceForAllWhoNeedIt) {
    run_in_world([](World* world) -> Task<> {
        const auto account = world->start_program();
        co_await account->start();
        (void)co_await account->sign_in(kEmail, "correct horse");
        const auto ask_three = [&]() -> Task<std::vector<std::string>> {
            TaskSet<Result<json::Value>> three;
            for (int i = 0; i < 3; ++i)
                three.start(account->ask("GET", "/api/v1/devices"));
            std::vector<std::string> ends;
            while (three.is_owed())
                ends.push_back(code_of((co_await three.next()).second));
            co_return ends;
        };
        const auto refreshes = [&] {
            return std::ranges::count(world->take_requests(), "POST /api/v1/auth/refresh");
        };
        co_await sleep(20min);  // it has expired, as the program knows
        EXPECT_THAT(co_await ask_three(), ElementsAre("", "", ""));
        EXPECT_EQ(refreshes(), 1);
        world->service.expire_tokens();  // which only the service knows
        EXPECT_THAT(co_await ask_three(), ElementsAre("", "", ""));
        EXPECT_EQ(refreshes(), 1);

        world->service.change_password(kEmail, "changed elsewhere");
        EXPECT_THAT(co_await ask_three(), Each("TOKEN_INVALID"));
        EXPECT_EQ(refreshes(), 1);
        EXPECT_EQ(account->state->phase, SignedOut);
        EXPECT_TRUE(account->state->was_signed_out);
        EXPECT_FALSE(account->state->credential);

        // Whoever signs out while a token is on its way stays signed out.
        (void)co_await account->sign_in(kEmail, "changed elsewhere");
        co_await sleep(20min);
        TaskSet<Result<json::Value>> late;
        late.start(account->ask("GET", "/api/v1/devices"));
        co_await account->sign_out();
        EXPECT_THAT(code_of((co_await late.next()).second), HasSubstr("nobody"));
        EXPECT_EQ(account->state->phase, SignedOut);
    });
}

TEST(Account, RegistersThisComputerJustOnce) {
    run_in_world([](World* world) -> Task<> {
        const auto& devices = world->service.users[kEmail].devices;
        const auto account = world->start_program();
        co_await account->start();
        (void)co_await account->sign_in(kEmail, "correct horse");
        const int64_t device = devices.begin()->first;

        // The service doesn't hear of the sign-out, and the same computer comes back.
        world->is_online = false;
        co_await account->sign_out();
        world->is_online = true;
        (void)co_await account->sign_in(kEmail, "correct horse");
        EXPECT_EQ(devices.size(), 1);
        EXPECT_EQ(devices.begin()->first, device);
        co_await account->sign_out();

        // Nobody knows of the device that a lost answer brought: it goes before the next is made.
        world->loses_answer_to = "POST /api/v1/devices";
        (void)co_await account->sign_in(kEmail, "correct horse");
        EXPECT_EQ(account->state->phase, Failed);
        EXPECT_EQ(devices.size(), 1);
        co_await account->prepare();
        EXPECT_EQ(account->state->phase, Ready);
        EXPECT_EQ(devices.size(), 1);
        EXPECT_EQ(account->state->credential, devices.begin()->second.token);
        co_await account->sign_out();

        world->service.most_devices = 0;
        (void)co_await account->sign_in(kEmail, "correct horse");
        EXPECT_EQ(account->state->phase, Ready);
        EXPECT_EQ(account->state->device_limit, 0);
        EXPECT_FALSE(account->state->credential);
        world->service.most_devices = 1;
        co_await account->prepare();
        EXPECT_FALSE(account->state->device_limit);
        EXPECT_TRUE(account->state->credential);
    });
}

TEST(Account, OutlivesANetworkThatFails) {
    run_in_world([](World* world) -> Task<> {
        {
            const auto account = world->start_program();
            co_await account->start();
            (void)co_await account->sign_in(kEmail, "correct horse");
            co_await sleep(1s);
        }
        const auto account = world->start_program();
        world->is_online = false;
        co_await account->start();
        EXPECT_EQ(account->state->phase, Failed);
        EXPECT_EQ(account->state->email, kEmail);
        EXPECT_TRUE(account->state->problem->find<NoAnswer>());
        world->is_online = true;
        co_await account->prepare();
        EXPECT_EQ(account->state->phase, Ready);
        EXPECT_FALSE(account->state->problem);

        // The first answer is lost: the old token is worth nothing any more.
        co_await sleep(20min);
        world->loses_answer_to = "POST /api/v1/auth/refresh";
        co_await account->prepare();
        EXPECT_TRUE(account->state->was_signed_out);
    });
}

// Who is signed in as the program starts.
Task<std::string> who_starts(World* world) {
    const auto account = world->start_program();
    co_await account->start();
    co_return account->state->email;
}

TEST(Account, KeepsRenewedTokens) {
    run_in_world([](World* world) -> Task<> {
        const auto account = world->start_program();
        co_await account->start();
        (void)co_await account->sign_in(kEmail, "correct horse");
        co_await sleep(1s);

        // The disk is full for a while.
        const auto file = world->folder.path / "account.dat";
        std::filesystem::remove(file);
        std::filesystem::create_directories(file / "x");
        co_await sleep(20min);
        co_await account->prepare();
        co_await sleep(1s);
        std::filesystem::remove_all(file);
        co_await sleep(1min);
        EXPECT_EQ(co_await who_starts(world), kEmail);

        // The user leaves while they are being renewed.
        co_await sleep(20min);
        TaskSet<Result<json::Value>> renewing;
        renewing.start(account->ask("GET", "/api/v1/devices"));
        co_await sleep(60ms);
        co_await account->close();
        EXPECT_EQ(co_await who_starts(world), kEmail);
    });
}

// What the program can't read today is there tomorrow.
TEST(Account, NeverLosesWhatItCannotRead) {
    run_in_world([](World* world) -> Task<> {
        const auto signs_in = [&]() -> Task<> {
            const auto account = world->start_program();
            co_await account->start();
            EXPECT_EQ(account->state->phase, SignedOut);
            EXPECT_TRUE(co_await account->sign_in(kEmail, "correct horse"));
            co_await sleep(1s);
        };
        co_await signs_in();
        const std::string stored = world->folder.read("account.dat");
        const auto keyring = std::exchange(world->keyring, fail(ErrorKind::Cancelled));
        EXPECT_EQ(co_await who_starts(world), "");
        EXPECT_EQ(world->folder.read("account.dat"), stored);
        world->keyring = keyring;
        EXPECT_EQ(co_await who_starts(world), kEmail);

        // Who does without the keyring does so from then on, whether it's open or not.
        world->keyring = fail(ErrorKind::Cancelled);
        co_await signs_in();
        EXPECT_EQ(co_await who_starts(world), kEmail);
        world->keyring = keyring;
        EXPECT_EQ(co_await who_starts(world), kEmail);

        const std::string damaged = stored.substr(0, stored.size() / 2);
        world->folder.write("account.dat", damaged);
        co_await signs_in();
        EXPECT_NE(world->folder.read("account.dat"), damaged);
        EXPECT_THAT(world->all_files(), HasSubstr(damaged));

        // Without a keyring from the start, the settings' key has to do.
        std::filesystem::remove(world->folder.path / "account.dat");
        world->keyring = fail(ErrorKind::NotFound);
        co_await signs_in();
        EXPECT_EQ(co_await who_starts(world), kEmail);
    });
}

TEST(Service, SendsNothingTwiceThatMayHaveArrived) {
    run_in_world([](World* world) -> Task<> {
        struct Case {
            const char* method;
            Result<WebReply> first;
            std::string asked;
        };
        const Error off{ErrorKind::NotConnected, std::make_shared<NotSent>("off")};
        const WebReply page_of_a_hotel{.status = 200, .body = "<html>"};
        for (const Case& c :
             std::initializer_list<Case>{{"POST", fail(off), "first second "},
                                         {"POST", fail(ErrorKind::TimedOut), "first "},
                                         {"GET", fail(ErrorKind::TimedOut), "first second "},
                                         {"GET", page_of_a_hotel, "first second "}}) {
            world->preferences->current.update([](Preferences& now) { now.last_api.clear(); });
            std::string asked;
            Service service({"https://first", "https://second"}, world->preferences.get(),
                            [&](WebRequest request) -> Task<Result<WebReply>> {
                                const bool is_first = request.url == "https://first/x";
                                asked += is_first ? "first " : "second ";
                                if (is_first) co_return c.first;
                                co_return WebReply{.status = 200, .body = "1"};
                            });
            const auto answer = co_await service.ask({.method = c.method, .path = "/x"});
            EXPECT_EQ(asked, c.asked);
            if (answer) {  // the address that answers is the first to be asked from now on
                asked.clear();
                (void)co_await service.ask({.method = c.method, .path = "/x"});
                EXPECT_EQ(asked, "second ");
            }
        }
    });
}

TEST(Service, SignsNobodyOutWhileItIsDown) {
    const std::pair<int, std::string> kCases[] = {
        {401, texts::signed_out()}, {403, texts::signed_out()}, {503, texts::service_busy()}};
    for (const auto& [status, text] : kCases) {
        const auto refusal = std::make_shared<ServiceRefusal>();
        refusal->request = "POST /api/v1/auth/refresh", refusal->status = status;
        EXPECT_EQ(explain_account({ErrorKind::Other, refusal}), text) << status;
    }
}

TEST(Service, TellsAStrangerFromSilence) {
    run_in_world([](World* world) -> Task<> {
        std::shared_ptr<ErrorCause> why = std::make_shared<NotTrusted>("certificate expired");
        Service service({"https://first"}, world->preferences.get(), [&](auto) {
            return Task<Result<WebReply>>(fail({ErrorKind::NotConnected, why}));
        });
        const auto stranger = co_await service.ask({.method = "GET", .path = "/x"});
        EXPECT_EQ(explain_account(stranger.error()), texts::not_trusted());
        why = std::make_shared<NotSent>("off");
        const auto silence = co_await service.ask({.method = "GET", .path = "/x"});
        EXPECT_EQ(explain_account(silence.error()), texts::no_network());
    });
}

TEST(ServiceAddresses, TakesThoseThatNobodyCanListenTo) {
    EXPECT_THAT(
        ServiceAddresses::read_list(" https://a.example/x/ , ftp://b, http://127.0.0.1:8080/,"
                                    "http://10.0.0.1, https://u@c.example, http://LOCALHOST:1"),
        ElementsAre("https://a.example/x", "http://127.0.0.1:8080", "http://LOCALHOST:1"));
}

// NOLINTEND(cppcoreguidelines-avoid-capturing-lambda-coroutines)

}  // namespace
}  // namespace torvale
