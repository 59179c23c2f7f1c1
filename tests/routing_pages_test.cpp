/*
 * Drives the routing pages through a stage, tapping, typing and scrolling as a user would, and
 * checks both what the screen tells and what lands in the routing state. A Window ties the pages
 * to a stack of views: opening a page pushes one, going back pops one, and the stage draws what
 * the stack holds. A test has to create the stage before it taps or waits. wait() keeps the
 * stage's frames in step with the loop's sleeps.
 */
#include "screens/routing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "account_test.h"
#include "async/task_scope.h"
#include "toolkit/boxes/pages.h"
#include "toolkit/boxes/theme.h"
#include "toolkit/view/stage.h"

// The pages for the routing, as somebody uses them.
namespace torvale {
namespace {

// The lambdas stand as long as the tests in which they run.
// NOLINTBEGIN(cppcoreguidelines-avoid-capturing-lambda-coroutines)

using namespace std::chrono_literals;

// The members hold pointers to one another and lambdas that hold this, so a Window has to stay
// where it was made. The stage comes last and is therefore destroyed first, while the views that
// it draws still have their pages.
struct Window {
    explicit Window(World* world)
        : choice({.home = world->home,
                  .in_force = &in_force,
                  .reapply = [this]() -> Task<bool> {
                      // Reads reapplying when the routing is applied, so that a test can change
                      // the delay midway.
                      co_await sleep(reapplying);
                      co_return true;
                  },
                  .ask_for_presets = [] { return Task<Result<json::Value>>(json::Value()); },
                  .apis = {"https://api.example"},
                  .download = {.resolve = resolve_host, .fetch = fetch}}) {}

    View view() {
        return [this] {
            return banners.over(floats.over(
                [this] { return Pages{.on_back = [this] { back(); }, .children = *route}; }));
        };
    }
    void back() {
        route.edit([](auto& pages) { pages.pop_back(); });
    }
    // Sleeps and draws in steps of 50 ms, so that tasks and the picture move on together: the
    // default of one second makes 20 frames of 0.05 s.
    Task<> wait(Clock::duration time = 1s) {
        for (Clock::duration past{}; past < time; past += 50ms) {
            co_await sleep(50ms);
            stage->frame(0.05);
        }
    }
    Task<> tap(std::string name, Role role = Role::button) {
        stage->tap(role, name);
        co_await wait();
    }
    // Types where the tap leaves the caret and selects nothing first, so the text joins what the
    // field already holds.
    void write(std::string_view field, std::string_view text) {
        stage->tap(Role::field, field);
        stage->ui.input({.kind = Input::type, .text = text});
        stage->frame();
    }
    bool tells(std::string_view text) const {
        return stage->ui.access().find(Role::text, text) != nullptr;
    }

    Clock::duration reapplying{};  // takes as long
    Cell<std::optional<Routing>> in_force;
    RoutingChoice choice;
    Floats floats;
    Banners banners;
    const TaskScope scope{Loop::here(), std::make_shared<TaskTracker>(), Token()};
    RoutingPages pages{{.choice = &choice,
                        .floats = &floats,
                        .banners = &banners,
                        .scope = scope,
                        .open =
                            [this](View page) {
                                // The index returned is how close() knows the page later: with the
                                // list alone on the route, the page opened next gets 1.
                                route.edit([&](auto& pages) { pages.push_back(std::move(page)); });
                                return route->size() - 1;
                            },
                        .back = [this] { back(); },
                        .close =
                            [this](size_t page) {
                                // The user may have left the page before it asks to be closed. Its
                                // index 1 is then no longer below the size 1, and the list stays.
                                if (page < route->size()) back();
                            }}};
    Cell<std::vector<View>> route = std::vector<View>{[this] { return pages.list(); }};
    std::unique_ptr<Stage> stage;
};

// The name is left empty and scrolled out of sight. Save has to bring the field back and give it
// the focus, since the text is then typed without a tap on it.
TEST(RoutingPages, LeadToWhatIsWrong) {
    run_in_world([](World* world) -> Task<> {
        Window window(world);
        window.stage = std::make_unique<Stage>(window.view(), Size{420, 600}, 1);
        co_await window.tap("Add custom");
        window.stage->ui.input({.kind = Input::wheel, .at = {200, 300}, .by = 2000});
        co_await window.wait();
        co_await window.tap("Save");
        window.stage->ui.input({.kind = Input::type, .text = "Home"});
        window.stage->frame();
        Box& name = window.stage->find(Role::field, "Name");  // it's in sight again
        EXPECT_EQ(name.view->access(name).value, "Home");
    });
}

TEST(RoutingPages, ShowLargeTextWhole) {
    run_in_world([](World* world) -> Task<> {
        Window window(world);
        co_await window.choice.load();
        window.stage = std::make_unique<Stage>(window.view(), Size{420, 960}, 1);
        // The empty string stands for the list itself, for which nothing is opened and so nothing
        // may be popped.
        for (const char* next : {"", "Add from a Zemra link", "Add custom"}) {
            if (*next) co_await window.tap(next);
            // The page on top of the route is laid out once more, apart from the stage, with text
            // 1.4 times as large in a narrow and very high window.
            Ui large(Offer{TextSize{1.4}, window.route->back()});
            large.resize({360, 2500}, 1);
            large.frame(1);
            EXPECT_THAT(cut_texts(large), ::testing::IsEmpty());
            if (*next) window.back();
            co_await window.wait();
        }
    });
}

// The steps build on one another: user:1, made here, is selected, edited, renamed and at last
// deleted, so a step that fails upsets those after it.
TEST(RoutingPages, LetTheUserWriteDownAWayOfHisOwn) {
    run_in_world([](World* world) -> Task<> {
        Window window(world);
        co_await window.choice.load();
        window.stage = std::make_unique<Stage>(window.view(), Size{420, 960}, 1);
        co_await window.wait();
        co_await window.tap("Sites in China direct");
        EXPECT_EQ(window.choice.state->selected, "builtin:china-direct");
        EXPECT_TRUE(window.tells("Switched to Sites in China direct"));

        co_await window.tap("Add custom");
        window.write("Name", "Home office");
        // One entry to a line. The message has to quote the line that is wrong, not the whole
        // field.
        window.write("Direct", "nas.example.com\nlocalhost");
        co_await window.tap("Save");
        EXPECT_TRUE(window.tells("Not a website or IP range: localhost"));
        window.write("Direct", "");  // the caret comes to the end
        // Nine strokes take away the nine letters of localhost. The line break before it stays,
        // and the empty line after that must not become an entry.
        for (int i = 0; i < 9; ++i)
            window.stage->ui.input({.kind = Input::key, .text = "Backspace"});
        co_await window.tap("Save");
        const auto made = window.choice.state->find("user:1");
        EXPECT_EQ(made->entries, (std::vector<RoutingEntry>{{"nas.example.com"}}));

        co_await window.tap("Home office");
        EXPECT_EQ(window.choice.state->selected, "user:1");
        const AccessNode page = window.stage->ui.access();
        // The details tell which way More is about, so the taps below reach Home office.
        EXPECT_EQ(page.find(Role::button, "More")->access.details, "Home office");
        co_await window.tap("More");
        co_await window.tap("Edit");
        co_await window.tap("Block");
        co_await window.tap("Save");
        // The choice for all that no entry matches ends up as the last rule: Block makes it
        // REJECT, and Direct, further down, makes it DIRECT.
        EXPECT_EQ(window.in_force->value().rules.back(), "MATCH,REJECT");

        // Applying now outlasts the taps: Save comes at 0 s, Back at 1 s, the first look at the
        // route at 2 s, the end of applying at about 3 s and the second look at 5 s. The late end
        // must not pop the list.
        window.reapplying = 3s;
        co_await window.tap("More");
        co_await window.tap("Edit");
        co_await window.tap("Direct");
        EXPECT_TRUE(window.tells("Sites that connect directly see your real IP address."));
        co_await window.tap("Save");
        co_await window.tap("Back");  // doesn't wait for it
        EXPECT_EQ(window.route->size(), 1u);
        co_await window.wait(3s);
        EXPECT_EQ(window.route->size(), 1u);
        EXPECT_EQ(window.in_force->value().rules.back(), "MATCH,DIRECT");
        window.reapplying = {};

        co_await window.tap("More");
        co_await window.tap("Rename");
        const auto press = [&](std::string_view key, bool control = false) {
            window.stage->ui.input({.kind = Input::key, .text = key, .control = control});
            window.stage->frame();
        };
        // Control+A and Delete empty the field. Control+Z then brings the old name back, and
        // write() adds " 2" to it.
        press("A", true), press("Delete");
        EXPECT_TRUE(window.tells("Name cannot be empty"));  // before it's submitted
        press("Z", true);
        EXPECT_FALSE(window.tells("Name cannot be empty"));
        window.write("Rename", " 2");
        co_await window.tap("Submit");
        EXPECT_EQ(window.choice.state->find("user:1")->name, "Home office 2");

        co_await window.tap("Add from a Zemra link");
        window.write("Name", "Team rules");
        // Plain http has to be refused with a message. Back then leaves the page with Team rules
        // unsaved.
        window.write("Link (https://…)", "http://rules.example.com/team");
        co_await window.tap("Save");
        EXPECT_TRUE(window.tells("Enter an https:// link."));
        co_await window.tap("Back");

        co_await window.tap("Refresh");
        EXPECT_TRUE(window.tells("Couldn't update. Still using your current routing modes."));
        co_await window.tap("More");
        // Deleting takes two taps, the second to confirm. The way was the selected one, so the
        // selection has to fall back to "all".
        co_await window.tap("Delete");
        co_await window.tap("Delete");
        EXPECT_EQ(window.choice.state->selected, "all");
    });
}

// NOLINTEND(cppcoreguidelines-avoid-capturing-lambda-coroutines)

}  // namespace
}  // namespace torvale
