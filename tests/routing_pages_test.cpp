#include "screens/routing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "account_world.h"
#include "async/task_scope.h"
#include "toolkit/boxes/pages.h"
#include "toolkit/view/stage.h"

// The pages for the routing, as somebody uses them.
namespace torvale {
namespace {

// The lambdas stand as long as the tests in which they run.
// NOLINTBEGIN(cppcoreguidelines-avoid-capturing-lambda-coroutines)

using namespace std::chrono_literals;

struct Window {
    explicit Window(World* world)
        : choice({.home = world->home,
                  .in_force = &in_force,
                  .reapply = []() -> Task<bool> { return true; },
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
    Task<> wait(Clock::duration time = 1s) {
        for (Clock::duration past{}; past < time; past += 50ms) {
            co_await sleep(50ms);
            stage->wait(0.05);
        }
        if (const char* folder = std::getenv("PICTURES"))
            stage->shown.save(fmt::format("{}/{:02}.png", folder, ++pictures));
    }
    Task<> tap(std::string name, Role role = Role::button) {
        stage->tap(role, name);
        co_await wait();
    }
    void write(std::string_view field, std::string_view text) {
        stage->tap(Role::field, field);
        stage->ui.input({.kind = Input::type, .text = text});
        stage->frame();
    }
    bool tells(std::string_view text) const {
        return stage->ui.access().find(Role::text, text) != nullptr;
    }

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
                                route.edit([&](auto& pages) { pages.push_back(std::move(page)); });
                            },
                        .back = [this] { back(); }}};
    Cell<std::vector<View>> route = std::vector<View>{[this] { return pages.list(); }};
    std::unique_ptr<Stage> stage;
    int pictures = 0;
};

TEST(RoutingPages, LetTheUserWriteDownAWayOfHisOwn) {
    run_in_world([](World* world) -> Task<> {
        Window window(world);
        co_await window.choice.load();
        window.stage = std::make_unique<Stage>(window.view());
        co_await window.wait();
        co_await window.tap("Sites in China direct");
        EXPECT_EQ(window.choice.state->selected, "builtin:china-direct");
        EXPECT_TRUE(window.tells("Switched to Sites in China direct"));

        co_await window.tap("Add custom");
        window.write("Name", "Home office");
        window.write("Direct", "nas.example.com\nlocalhost");
        co_await window.tap("Save");
        EXPECT_TRUE(window.tells("Not a website or IP range: localhost"));
        window.stage->ui.input({.kind = Input::key, .text = "A", .control = true});
        window.write("Direct", "x");
        co_await window.wait();
    });
}

// NOLINTEND(cppcoreguidelines-avoid-capturing-lambda-coroutines)

}  // namespace
}  // namespace torvale
