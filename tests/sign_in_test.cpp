/*
 * Plays through logging in, signing up and resetting a password on a drawn stage, with an Account
 * that talks to the account service of the test world. Tests set what the service wants and
 * whether the world is online, then tap, type and wait, and look at texts, focus and the account's
 * state. The mailed code and the place of the puzzle's gap are read straight from the service, in
 * place of a person's eyes. Answers arrive while the loop runs, so a wait() has to stand between
 * an action that asks the service and the check of its outcome.
 */
#include "screens/sign_in.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "account_test.h"
#include "async/task_scope.h"
#include "toolkit/boxes/theme.h"
#include "toolkit/view/stage.h"

// The pages for signing in, as somebody uses them, against the small account service.
namespace torvale {
namespace {

// The lambdas stand as long as the tests in which they run.
// NOLINTBEGIN(cppcoreguidelines-avoid-capturing-lambda-coroutines)

using namespace std::chrono_literals;

// A window whose time goes on with that of the loop.
struct Window {
    explicit Window(World* world)
        : account(world->start_program()),
          site(account.get(), {{"https://first"}, "https://web.example"},
               [this](const std::string& url) { opened = url; }) {}

    View view() {
        return [this] { return floats.over(sign_in.view()); };
    }

    Task<> wait(Clock::duration time = 1s) {
        // Each sleep lasts as long as the frame after it moves the stage on, 50 ms, so a wait of
        // one second draws 20 frames.
        for (Clock::duration past{}; past < time; past += 50ms) {
            co_await sleep(50ms);
            stage.frame(0.05);
        }
    }
    void write(std::string_view field, std::string_view text) {
        stage.tap(Role::field, field);
        // Selects all first, so that the new text replaces the old. Without it, the second
        // password would be added to the wrong one.
        stage.ui.input({.kind = Input::key, .text = "A", .control = true});
        stage.ui.input({.kind = Input::type, .text = text});
        stage.frame();
    }
    void press(std::string_view key, bool shift = false) {
        stage.ui.input({.kind = Input::key, .text = key, .shift = shift});
        stage.frame();
    }
    bool has_focus(std::string_view field) const {
        return stage.ui.has_focus(stage.find(Role::field, field));
    }
    bool tells(std::string_view text) const {
        return stage.ui.access().find(Role::text, text) != nullptr;
    }

    // Slides the puzzle's piece into the gap, by keys.
    Task<> solve(int64_t gap) {
        // Counts Shift+Right as 10 and Right as 2. For a gap at 93, nine large steps reach 90 and
        // two small ones 94. An odd rest is thus overshot by 1, which is within the 5 that the
        // service allows.
        for (int64_t x = 0; x < gap; x += gap - x >= 10 ? 10 : 2) {
            // The condition has to be the same as in the loop's head, or x would no longer tell
            // where the piece is.
            press("Right", gap - x >= 10);
            co_await wait(50ms);
        }
        press("Enter");
        co_await wait();
    }

    // Comes first because site and sign_in take its pointer, and so it is also destroyed last.
    const std::unique_ptr<Account> account;
    std::string opened;  // in the browser
    Site site;
    Floats floats;
    const TaskScope scope{Loop::here(), std::make_shared<TaskTracker>(), Token()};
    SignIn sign_in{{.account = account.get(),
                    .site = &site,
                    .floats = &floats,
                    .scope = scope,
                    .api = "https://first",
                    .open_browser = [this](const std::string& url) { return opened = url, true; }}};
    // Its view draws floats and sign_in, which therefore have to be made before it and outlast it.
    Stage stage{view(), {420, 720}, 1};
};

// The world is offline while the first page comes up, so what the service offers can't be learned
// yet. Going to the sign-up page has to ask once more. The find at the end is the check itself,
// though its result isn't used.
TEST(SignIn, AsksAgainWhatThereIsToSignInWith) {
    run_in_world([](World* world) -> Task<> {
        world->service.offers_google = true;
        world->is_online = false;
        Window window(world);
        co_await window.wait();
        world->is_online = true;
        window.stage.tap(Role::button, "No account yet? Sign up");
        co_await window.wait();
        (void)window.stage.find(Role::button, "Continue with Google");
    });
}

TEST(SignIn, KeepsItsFirstPage) {
    run_in_world([](World* world) -> Task<> {
        Window window(world);
        co_await window.wait();
        window.stage.tap(Role::button, "No account yet? Sign up");
        co_await window.wait();
        // The first Escape leaves the sign-up page. The second arrives before a frame has shown
        // that, and must not take away the log-in page too.
        for (int i = 0; i < 2; ++i)  // before the next frame
            window.stage.ui.input({.kind = Input::key, .text = "Escape"});
        co_await window.wait();
        (void)window.stage.find(Role::button, "No account yet? Sign up");
    });
}

TEST(SignIn, LetsPeopleInWhoSolveThePuzzle) {
    run_in_world([](World* world) -> Task<> {
        Window window(world);
        co_await window.account->start();
        co_await window.site.load();
        co_await window.wait();
        // Both fields are still empty: each gets its message, and the focus goes to the first of
        // them.
        window.stage.tap(Role::button, "Log in");
        co_await window.wait();
        EXPECT_TRUE(window.tells("Enter a valid email address"));
        EXPECT_TRUE(window.tells("Password cannot be empty"));
        EXPECT_TRUE(window.has_focus("Email"));

        window.write("Email", kEmail);
        window.write("Password", "wrong");
        window.press("Enter");
        co_await window.wait();
        EXPECT_TRUE(window.tells("Incorrect email or password."));

        // From here on the service refuses a sign-in that brings no ticket of a solved puzzle, and
        // the page has to show one.
        world->service.wants_check = true;
        window.write("Password", "correct horse");
        window.press("Enter");
        co_await window.wait();
        // Measured before the tap and right after it, without a wait between, so that the layout
        // is seen while the new pictures are missing.
        const auto place = [&] { return window.stage.find(Role::button, "New puzzle").origin().y; };
        const double before = place();
        window.stage.tap(Role::button, "New puzzle");
        EXPECT_EQ(place(), before);  // though its pictures are still to come
        co_await window.wait();
        // Giving up the puzzle leads back to the form, with a message and with the focus in the
        // field from which Enter was pressed.
        window.stage.tap(Role::button, "Cancel");
        co_await window.wait();
        EXPECT_TRUE(window.tells("Please complete the security check."));
        EXPECT_TRUE(window.has_focus("Password"));

        window.stage.tap(Role::button, "Log in");
        co_await window.wait();
        // The service puts the gap at 90 or further right and allows an error of 5, so 20 misses
        // wherever the gap lies.
        co_await window.solve(20);  // too short
        EXPECT_TRUE(window.tells("Not quite. Try this new one."));
        EXPECT_TRUE(window.stage.is_painted_right());
        // The failed try brought another puzzle, and with it another gap, so the number has to be
        // read here and not before.
        co_await window.solve(world->service.gap);
        EXPECT_EQ(window.account->state->phase, AccountPhase::Ready);

        co_await window.account->sign_out();
        co_await window.wait();
        EXPECT_FALSE(window.tells(kEmail));
        // The password is right this time, so the message has to be about the connection and not
        // about the password.
        world->is_online = false;
        window.write("Email", kEmail);
        window.write("Password", "correct horse");
        window.press("Enter");
        co_await window.wait();
        EXPECT_TRUE(window.tells("Network error. Check your connection and try again."));
    });
}

TEST(SignIn, ShowsLargeTextWhole) {
    run_in_world([](World* world) -> Task<> {
        Window window(world);
        co_await window.account->start();
        co_await window.site.load();
        for (const char* next : {"No account yet? Sign up", "Forgot password?"}) {
            // Lets the Back of the round before take effect, so that the log-in page with the next
            // button is there again.
            co_await window.wait();
            window.stage.tap(Role::button, next);
            co_await window.wait();
            // A second Ui draws the same sign_in, and so the page to which the stage was just led,
            // with text 1.4 times as large.
            Ui large(Offer{TextSize{1.4}, window.sign_in.view()});
            large.resize({360, 1500}, 1);
            large.frame(1);
            EXPECT_THAT(cut_texts(large), ::testing::IsEmpty());
            window.stage.tap(Role::button, "Back");
        }
    });
}

TEST(SignIn, SignsUpAndResetsPasswords) {
    run_in_world([](World* world) -> Task<> {
        std::string code;
        // Keeps the newest code: the one for the reset, further down, takes the place of the one
        // for signing up.
        world->service.send_mail = [&](auto, std::string_view mailed) { code = mailed; };
        Window window(world);
        co_await window.account->start();
        co_await window.site.load();
        co_await window.wait();
        window.stage.tap(Role::button, "No account yet? Sign up");
        co_await window.wait();
        // Without an address, the form has to complain before any puzzle is shown.
        window.stage.tap(Role::button, "Get code");
        co_await window.wait();
        EXPECT_TRUE(window.tells("Enter a valid email address"));

        // The spaces have to go: the message about the code and the account's state both name the
        // address without them.
        window.write("Email", " new@example.com ");
        // In these fields Enter goes on to the next one instead of sending the form.
        for (const char* next : {"Verification code", "Password (at least 8 characters)"}) {
            window.press("Enter");
            EXPECT_TRUE(window.has_focus(next));
        }
        window.stage.tap(Role::button, "Get code");
        co_await window.wait();
        // A code takes a solved puzzle even though wants_check isn't set here, as that switch is
        // about logging in.
        co_await window.solve(world->service.gap);
        EXPECT_TRUE(window.tells("A code has been sent to new@example.com."));
        EXPECT_FALSE(window.stage.ui.access().find(Role::button, "Get code"));
        const auto width = [&] {
            return window.stage.find(Role::field, "Verification code").size.width;
        };
        // The button stays away for a time after a code was sent. The loop looks once a second
        // until it is back, and the field for the code must not change its width meanwhile.
        for (const double before = width();
             !window.stage.ui.access().find(Role::button, "Get code"); co_await window.wait(1s))
            EXPECT_EQ(width(), before);
        window.write("Verification code", "12ab" + code);
        window.write("Invite code (optional)", "a-b c");
        window.write("Password (at least 8 characters)", "short");
        // The optional field comes after the password, so the first Enter moves there and the
        // second sends the form, which then finds the password too short.
        window.press("Enter");
        EXPECT_TRUE(window.has_focus("Invite code (optional)"));
        window.press("Enter");
        co_await window.wait();
        EXPECT_TRUE(window.tells("Use at least 8 characters"));
        window.write("Verification code", code);
        window.write("Password (at least 8 characters)", "long enough");
        window.stage.tap(Role::button, "Sign up");
        co_await window.wait();
        EXPECT_EQ(window.account->state->email, "new@example.com");
        co_await window.account->sign_out();
        co_await window.wait();

        // Written on the log-in page and not again on the next, so the address has to be carried
        // along.
        window.write("Email", kEmail);
        window.stage.tap(Role::button, "Forgot password?");
        co_await window.wait();
        window.stage.tap(Role::button, "Get code");
        co_await window.wait();
        co_await window.solve(world->service.gap);
        window.write("Verification code", code);
        window.write("New password", "another one");
        window.press("Enter");
        co_await window.wait();
        EXPECT_TRUE(window.tells("Your password has been reset. Log in with your new password."));
        // The address isn't written again here either: the log-in page has to have it still.
        window.write("Password", "another one");
        window.press("Enter");
        co_await window.wait();
        EXPECT_EQ(window.account->state->email, kEmail);
    });
}

// NOLINTEND(cppcoreguidelines-avoid-capturing-lambda-coroutines)

}  // namespace
}  // namespace torvale
