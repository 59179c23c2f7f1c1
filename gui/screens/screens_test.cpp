#include <gtest/gtest.h>

#include <string>

#include "screens/node_parts.h"
#include "screens/sample.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

struct Listener : Sample {
    std::string asked;  // what the screens have asked for

    Listener() {
        app.toggle = [this] { asked += "toggle "; };
        app.choose = [this](std::string node) { asked += "choose " + node + " "; };
    }
};

struct Window : Listener {
    Stage stage{screens_of(app)};

    void tap(std::string_view name, Role role = Role::button) {
        stage.tap(role, name);
        stage.wait(1.5);
    }
    bool can_press(std::string_view name) const {
        Box& button = stage.find(Role::button, name);
        return button.view->access(button).enabled;
    }
};

TEST(Screens, TellWhatTheBigButtonDoes) {
    using enum ConnectionPhase;
    const ConnectFailure resume{FailureKind::ResumeFailed};
    const struct {
        ConnectionState state;
        bool has_nodes;
        std::string_view label;
        bool can_press;
    } kCases[] = {
        {{Disconnected}, true, "Not connected", true},
        {{Disconnected}, false, "Getting nodes…", false},
        {{Connecting, "2"}, true, "Connecting…", true},
        {{Connecting, "2", {}, true}, true, "Reconnecting…", true},
        {{Connected, "2"}, true, "Connected", true},
        {{Connected, "2", {}, false, false, true}, true, "Waiting for network", true},
        {{Disconnecting, "2"}, true, "Disconnecting…", false},
        {{Failed, "", resume}, true, "Not connected", true},
        {{Failed, "", resume}, false, "Not connected", false},
    };
    Window w;
    const auto nodes = *w.account.bootstrap;
    for (const auto& test : kCases) {
        w.connection = test.state;
        w.account.bootstrap = test.has_nodes ? nodes : nullptr;
        w.stage.wait(0.1);
        EXPECT_TRUE(w.stage.is_painted_right()) << test.label;
        EXPECT_EQ(w.can_press(test.label), test.can_press) << test.label;
    }
}

TEST(Screens, LetANodeBeChosen) {
    Window w;
    w.tap("Tokyo 01");
    w.tap("London 02");  // can't be used: says why, and stays
    w.tap("Confirm");
    EXPECT_EQ(w.asked, "");
    w.tap("Seoul 01");
    w.tap("Not connected");
    EXPECT_EQ(w.asked, "choose 3 toggle ");
}

TEST(Screens, KeepWhatIsSet) {
    Window w;
    w.tap("Settings", Role::tab);
    w.tap("Theme");
    w.tap("Dark", Role::menu_item);
    w.tap("Launch at startup", Role::toggle);
    const Settings& settings = w.preferences->settings;
    EXPECT_EQ(settings.theme.mode, ThemeMode::Dark);
    EXPECT_TRUE(settings.app.auto_launch);
}

TEST(Screens, WriteNodesAsPeopleDo) {
    const std::pair<std::string_view, std::string_view> flags[] = {
        {"us", "🇺🇸"}, {" US ", "🇺🇸"}, {"GB", "🇬🇧"}, {"UK", "🌐"},
        {"XX", "🌐"}, {"D ", "🌐"},   {"", "🌐"}};
    for (const auto& [region, flag] : flags)
        EXPECT_EQ(flag_of(region), flag) << region;
    const std::pair<std::string_view, std::string_view> rates[] = {
        {"2", "(2x)"}, {"1.0", "(1x)"}, {"1.50", "(1.5x)"}, {"fast", "(fastx)"}};
    for (const auto& [rate, text] : rates)
        EXPECT_EQ(rate_of(NodeInfo{.rate = std::string(rate)}), text);
}

}  // namespace
}  // namespace torvale
