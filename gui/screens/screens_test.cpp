/*
 * Runs the real screens on a stage over a Sample and checks what a user would meet: labels, focus,
 * positions, pixels and requests. Listener writes the requests down as text, and Window adds the
 * stage and finds controls by role and name. A test usually changes a cell, taps or resizes, lets
 * time pass with wait(), and then looks. Short waits look into the middle of a movement, long ones
 * at its end.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <string>

#include "kit/forms/text_field.h"
#include "kit/pages/page.h"
#include "kit/pages/sidebar.h"
#include "screens/explain.h"
#include "screens/node_parts.h"
#include "screens/sample.h"
#include "texts/text.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

// Each request ends with a space, so several can be compared as one string, order included:
// "choose 3 toggle ".
struct Listener : Sample {
    std::string asked;  // what the screens have asked for

    // Runs after the constructor of Sample and so replaces the callbacks that do nothing.
    Listener() {
        app.toggle = [this] { asked += "toggle "; };
        app.choose = [this](std::string node) { asked += "choose " + node + " "; };
    }
};

// The stage is a member while the sample is a base, so the app is complete before screens_of()
// gets it and outlives the stage.
struct Window : Listener {
    Stage stage{screens_of(app)};

    void tap(std::string_view name, Role role = Role::button) {
        stage.tap(role, name);
        // Lets menus, dialogs and page changes finish, so the next tap finds its target in place.
        stage.wait(1.5);
    }
    // Asks the view what it tells assistive tools, so a button that only looks disabled isn't
    // enough.
    bool can_press(std::string_view name) const {
        Box& button = stage.find(Role::button, name);
        return button.view->access(button).enabled;
    }
};

TEST(Screens, TellWhatTheBigButtonDoes) {
    using enum ConnectionPhase;
    const ConnectFailure resume{FailureKind::ResumeFailed};
    // The states are filled by position: the fourth member turns "Connecting…" into
    // "Reconnecting…", and the sixth turns "Connected" into "Waiting for network". Having no nodes
    // changes the label only when disconnected, but the button can't be pressed after the failure
    // either.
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
    // Keeps a copy of the pointer, so the nodes can be put back after a case that takes them away.
    const auto nodes = *w.account.bootstrap;
    for (const auto& test : kCases) {
        w.connection = test.state;
        w.account.bootstrap = test.has_nodes ? nodes : nullptr;
        w.stage.wait(0.1);
        EXPECT_TRUE(w.stage.is_painted_right()) << test.label;
        // The button is looked up by its label, so this checks the label as well.
        EXPECT_EQ(w.can_press(test.label), test.can_press) << test.label;
    }
}

TEST(Screens, TellWhatIsWrongWithTheNetworkDevice) {
    using enum ipc::ServiceFault::Reason;
    // A reason has a text of its own. Of the two messages, the first is known and gets an
    // explanation, while the other is shown as it came.
    const std::pair<ipc::ServiceFault, std::string_view> kCases[] = {
        {{.reason = AddressInUse}, "The address is already in use."},
        {{.reason = AddressNotAvailable}, "This address isn't available on this computer."},
        {{.reason = PermissionDenied}, "Permission denied."},
        {{.message = "another program leads the traffic past the device"},
         "Another VPN carries this computer's traffic. End it first."},
        {{.message = "try modprobe tun"}, "try modprobe tun"}};
    const Sample sample;
    // Compares only the end, which leaves explain() free to put words in front of the cause.
    for (const auto& [fault, text] : kCases)
        EXPECT_TRUE(explain(sample.app, {.device = fault}).ends_with(text)) << text;
}

// It's larger than at rest then, and elsewhere.
TEST(Screens, PaintAllOfTheBigButtonThatChangesBelowThePointer) {
    Window w;
    const Box& button = w.stage.find(Role::button, "Not connected");
    // The area is in the button's own coordinates; adding its origin gives the place in the window
    // that the pointer needs.
    const Point middle = button.area().moved(button.origin()).center();
    w.stage.ui.hover(middle);
    w.stage.drag(middle, {90, 60}, 0.5, false);
    for (const auto phase : {ConnectionPhase::Connecting, ConnectionPhase::Connected}) {
        w.connection = {phase, "2"};
        // Looks at three moments of the change, 0.05 s apart, and then lets it finish, so the next
        // phase starts from rest.
        for (int i = 0; i < 3; ++i) {
            w.stage.wait(0.05);
            EXPECT_TRUE(w.stage.is_painted_right()) << int(phase);
        }
        w.stage.wait(1);
    }
}

TEST(Screens, CutNoText) {
    // Makes 16 windows for each scene: two languages, two text sizes and four widths. A scene
    // added to scenes() is covered without a change here; the size it names isn't used.
    for (const Scene& scene : scenes())
        for (const Language spoken : {Language::English, Language::Chinese})
            for (const double size : {1.0, 1.4})
                for (const double width : {360, 420, 700, 1100}) {
                    // The language is shared by the whole program, so it's set before the views
                    // are built and put back after the loop. Tests that run later look for English
                    // labels.
                    language = spoken;
                    // A fresh sample each time, since arrange() changes it for good.
                    Sample sample;
                    scene.arrange(sample);
                    Ui ui(Offer{TextSize{size}, screens_of(sample.app)});
                    // With movement off, a single frame shows the final state.
                    ui.still = true;
                    // At a height of 2000 it's the width that presses on the texts.
                    ui.resize({width, 2000}, 1);
                    ui.frame(1);
                    for (const std::string& text : cut_texts(ui))
                        ADD_FAILURE() << text << " in " << scene.name << ", text " << size
                                      << ", width " << width;
                }
    language = Language::English;
}

TEST(Screens, CutTheNameOfANodeRatherThanItsRate) {
    const NodeInfo node{.name = "A node with a name that is longer than the two lines of its row",
                        .rate = "2.5"};
    const Stage stage([&] { return node_title(node); }, {200, 60});
    const Box& rate = stage.find(Role::text, " (2.5x)");
    // The rate has its full natural width and, by the next check, ends within the 200 of the row,
    // so it's the name that has given way.
    EXPECT_EQ(rate.size.width, text_width(" (2.5x)", type::body));
    EXPECT_LE(rate.origin().x + rate.size.width, 200);
}

TEST(Screens, LetANodeBeChosen) {
    Window w;
    // On the home screen this is the button of the node chosen last, and it opens the list. There
    // the same node is read out with its 48 ms and as selected.
    w.tap("Tokyo 01");
    EXPECT_NE(w.stage.ui.access().text().find("48 ms, Selected)"), std::string::npos);
    w.tap("London 02");  // can't be used: says why, and stays
    // Closes the explanation. Nothing has been asked for until then, so the node wasn't chosen.
    w.tap("Confirm");
    EXPECT_EQ(w.asked, "");
    // Seoul 01 is the fourth node and has the code "3". Choosing it leads back to the home screen,
    // where the big button can be tapped.
    w.tap("Seoul 01");
    w.tap("Not connected");
    EXPECT_EQ(w.asked, "choose 3 toggle ");
}

TEST(Screens, AreGoneThroughByKeysAsOneReads) {
    const struct {
        double width;
        bool opens_nodes;
        // What successive presses of Tab reach, beginning with no focus, hence the new window for
        // each case. In the narrow one the opened page covers the dock, so "Back" comes first; in
        // the wide one the sidebar does.
        std::vector<std::pair<Role, const char*>> expected;
    } cases[] = {
        {420, true, {{Role::button, "Back"}, {Role::button, "Singapore 01"}}},
        {960, false, {{Role::button, "Collapse"}, {Role::tab, "Home"}, {Role::tab, "Settings"}}},
    };
    for (const auto& [width, opens_nodes, expected] : cases) {
        Window w;
        w.stage.ui.resize({width, 688}, 2);
        if (opens_nodes) w.app.open([&] { return nodes(w.app); });
        w.stage.wait(1);
        for (const auto& [role, name] : expected) {
            w.stage.ui.input({.kind = Input::key, .text = "Tab"});
            EXPECT_TRUE(w.stage.ui.has_focus(w.stage.find(role, name))) << name;
        }
    }
}

TEST(Screens, LeadArrowsThroughThePageBeforeTheDock) {
    Window w;
    w.stage.ui.resize({420, 688}, 2);
    w.tap("Settings", Role::tab);
    // Starts near the end of the page: "Log out" is the next control below "About", and only after
    // it does Down reach the first place in the dock.
    w.stage.find(Role::button, "About").take_focus();
    for (const auto& [role, name] : {std::pair(Role::button, "Log out"), {Role::tab, "Home"}}) {
        w.stage.ui.input({.kind = Input::key, .text = "Down"});
        w.stage.wait(1);
        EXPECT_TRUE(w.stage.ui.has_focus(w.stage.find(role, name))) << name;
    }
}

TEST(Screens, HearTheBigButtonOnlyOnItsDisc) {
    Window w;
    const Point middle = w.stage.find(Role::button, "Not connected").area().center() +
                         w.stage.find(Role::button, "Not connected").origin();
    // The disc has a radius of 76. {74, 0} lies within it and {52, 52} too, at about 73.5, but
    // {60, 60} is about 84.9 away: inside the square around the disc, yet outside the disc.
    for (const Point away : {Point{74, 0}, {0, -74}, {60, 60}, {-60, 60}, {52, 52}}) {
        // Forgets the request of the point before, or a miss after a hit would count as a hit.
        w.asked.clear();
        w.stage.ui.input({Input::press, middle + away});
        w.stage.ui.input({Input::release, middle + away});
        w.stage.wait(1);
        EXPECT_EQ(!w.asked.empty(), std::hypot(away.x, away.y) < 76) << away.x << " " << away.y;
    }
}

// Home is already selected and toggle only writes down the request, so neither press changes any
// state. The picture has to be the same to the byte, with no trace of the press left.
TEST(Screens, AreAtRestAfterAPressWhereNothingMoves) {
    Window w;
    w.stage.ui.still = true;
    w.stage.wait(1);
    const auto before = w.stage.shown.bytes();
    for (const auto& [role, name] :
         {std::pair(Role::tab, "Home"), {Role::button, "Not connected"}}) {
        w.tap(name, role);
        // Compares inside EXPECT_TRUE, so a failure doesn't print two whole pictures.
        EXPECT_TRUE(w.stage.shown.bytes() == before) << name;
    }
}

TEST(Screens, KeepTheFocusOnAButtonThatIsBusy) {
    Sample sample;
    Cell<bool> is_busy;
    sample.app.is_refreshing_data = [&] { return *is_busy; };
    Stage stage(screens_of(sample.app));
    // The tap gives the button the focus, which has to survive both its being disabled and its
    // being enabled again.
    stage.tap(Role::button, "Refresh");
    for (const bool busy : {true, false}) {
        is_busy = busy;
        stage.wait(0.1);
        // Looked up again in each round, as the view may have been rebuilt with the new state.
        Box& button = stage.find(Role::button, "Refresh");
        EXPECT_TRUE(stage.ui.has_focus(button)) << busy;
        EXPECT_EQ(button.view->access(button).enabled, !busy);
    }
}

TEST(Screens, KeepWhatIsSet) {
    Window w;
    w.tap("Settings", Role::tab);
    // Opens the menu of the row, whose entries have the role menu_item.
    w.tap("Theme");
    w.tap("Dark", Role::menu_item);
    w.tap("Launch at startup", Role::toggle);
    const Settings& settings = w.preferences->settings;
    EXPECT_EQ(settings.theme.mode, ThemeMode::Dark);
    EXPECT_TRUE(settings.app.auto_launch);
}

TEST(Screens, GoOnAsTheyWereInAnotherLayout) {
    Window w;
    Cell<std::string> text;
    w.app.open([&text] {
        // The gaps make the page taller than the window, so there's a scroll position to lose.
        return Page{.children = {Gap{300}, TextField{.text = &text, .name = "Note"}, Gap{900}}};
    });
    const auto type = [&](std::string_view typed) {
        w.stage.ui.input({.kind = Input::type, .text = typed});
    };
    const auto place = [&] { return w.stage.find(Role::field, "Note").origin().y; };
    w.stage.wait(1);
    w.tap("Note", Role::field);
    type("ac");
    // Puts the cursor between "a" and "c". One "b" is typed in each of the two layouts, which
    // gives "abc" and then "abbc" only if text, cursor and focus are all kept.
    w.stage.ui.input({.kind = Input::key, .text = "Left"});
    w.stage.ui.input({.kind = Input::wheel, .at = {200, 300}, .by = 120});
    w.stage.wait(1);
    // Taken once the scrolling has ended, so the position can be compared exactly after each
    // change of layout.
    const double before = place();
    for (const double width : {960, 420}) {
        w.stage.ui.resize({width, 720}, 2);
        w.stage.wait(1);
        EXPECT_EQ(place(), before) << width;
        type("b");
    }
    EXPECT_EQ(*text, "abbc");
}

TEST(Screens, LeaveLessRoomBesideListsInNarrowWindows) {
    Window w;
    w.tap("Settings", Role::tab);
    // The two insets change at different widths: that of the page from 16 to 20 at 400, that of
    // the rows at 403. At 403 the card starts at 20 and its heading at 40.
    const struct {
        double width, page, row;
    } kCases[] = {{399, 16, 16}, {400, 20, 16}, {402, 20, 16}, {403, 20, 20}};
    for (const auto& [width, page, row] : kCases) {
        w.stage.ui.resize({width, 688}, 2);
        w.stage.wait(1);
        const double card = w.stage.find(Role::button, "Theme").origin().x;
        EXPECT_EQ(card, page) << width;
        EXPECT_EQ(w.stage.find(Role::heading, "General").origin().x, card + row) << width;
        const double y = w.stage.find(Role::toggle, "Launch at startup").origin().y + 28;
        // Looks one unit inside the expected right end of the switch. At 403 that end is 363,
        // which is 20 within the card's right edge at 383.
        const Box& end = *w.stage.ui.uppermost({width - 2 * page - 1, y});
        EXPECT_EQ(end.origin().x + end.size.width, width - 2 * page) << width;
        w.app.open([&w] { return about(w.app); });
        w.stage.wait(1);
        EXPECT_EQ(w.stage.find(Role::button, "Back").origin().x, row) << width;
        // Returns to the settings, where the next width looks for its rows.
        w.app.back();
    }
}

TEST(Screens, LetTheDockComeAndGo) {
    for (const bool floats : {true, false}) {
        Window w;
        w.app.preferences.update(
            [&](Preferences& now) { now.settings.app.floating_navigation_bar = floats; });
        w.stage.wait(1);
        const Point place = w.stage.find(Role::tab, "Settings").origin();
        // Cuts out the 100 by 80 piece whose corner is at {310, 640} by moving the whole picture
        // up and left. That's the right part of the lower edge, where the dock is in the narrow
        // window.
        const auto lower_edge = [&] {
            Picture part;
            part.record({100, 80}, 2,
                        [&](Canvas& canvas) { canvas.picture(w.stage.shown, {-310, -640}); });
            return part.bytes();
        };
        for (const double width : {700, 420}) {
            w.stage.ui.resize({width, 720}, 2);
            // Stops early in the movement; the later comparison with the resting picture proves
            // that it was still under way.
            w.stage.wait(0.08);
            EXPECT_TRUE(w.stage.is_painted_right());
            const auto midway = lower_edge();
            if (width < Sidebar::narrow)
                EXPECT_GT(w.stage.find(Role::tab, "Settings").origin().y, place.y);
            w.stage.wait(1);
            EXPECT_NE(lower_edge(), midway) << width;
        }
        EXPECT_EQ(w.stage.find(Role::tab, "Settings").origin(), place);
    }
}

TEST(Screens, HaveABarAtTheLowerEdgeWhereNoneMayFloat) {
    Window w;
    for (const bool floats : {true, false}) {
        w.preferences.edit([&](auto& now) { now.settings.app.floating_navigation_bar = floats; });
        w.stage.frame();
        const Box& last = w.stage.find(Role::tab, "Settings");
        const Point end = last.origin() + Point{last.size.width, last.size.height};
        // Settings is the last item, so its lower right corner is that of the window only if the
        // bar fills the whole edge. A floating dock ends before it.
        EXPECT_EQ((end == Point{420, 720}), !floats);
    }
    // The loop ends with the plain bar, so this checks that its items lead to their pages too.
    w.tap("Settings", Role::tab);
    EXPECT_EQ(*w.app.tab, 1);
}

TEST(Screens, ColourTheIconsOfRowsBySubject) {
    const auto fill = [](uint32_t color) { return Fill{.color = {color}}; };
    // The fills are picked by the subject of a row: of these four, the first goes to Dashboard,
    // the third to Theme and the fourth to About. The expected pixels have the opaque alpha 0xFF
    // in front.
    const RowIcons icons{true, {fill(0xFF0000), fill(0x00FF00), fill(0x0000FF), fill(0xFF00FF)}};
    Sample sample;
    sample.app.tab = 1;
    Stage stage(Offer{icons, screens_of(sample.app)});
    const std::pair<std::string_view, uint32_t> kRows[] = {
        {"Dashboard", 0xFFFF0000}, {"Theme", 0xFF0000FF}, {"About", 0xFFFF00FF}};
    for (const auto& [name, color] : kRows) {
        const Box& row = stage.find(Role::button, name);
        const Point at = row.origin() + Point{22, row.size.height / 2};
        // The picture has two pixels to a unit, so the place in the row is doubled.
        EXPECT_EQ(stage.shown.pixels().at(int(2 * at.x), int(2 * at.y)), color) << name;
    }
}

TEST(Screens, LetTheSidebarComeAndGo) {
    Window w;
    // The sidebar pushes the page aside, so the x of the big button tells how far it has come.
    const auto place = [&] { return w.stage.find(Role::button, "Not connected").origin().x; };
    for (const double width : {700, 420}) {
        w.stage.ui.resize({width, 720}, 2);
        // Only one frame, so the position is that of the very start of the movement.
        w.stage.frame();
        const double before = place();
        for (int i = 0; i < 3; ++i) {
            w.stage.wait(0.03);
            EXPECT_TRUE(w.stage.is_painted_right()) << width;
        }
        const double midway = place();
        w.stage.wait(1);
        const bool comes = width > Sidebar::narrow;
        // Coming, the sidebar moves the button right twice, before < midway < end. Going, neither
        // holds.
        EXPECT_EQ(before < midway, comes) << width;
        EXPECT_EQ(midway < place(), comes) << width;
        if (comes) w.tap("Expand");  // over the page, which can be used again once it has left
    }
    // The sidebar was opened over the page at 700 and is gone at 420, so the tap has to reach the
    // button.
    w.tap("Not connected");
    EXPECT_EQ(w.asked, "toggle ");
    w.tap("Settings", Role::tab);
    EXPECT_EQ(*w.app.tab, 1);
}

TEST(Screens, KeepNoRoomForADockThatIsNotThere) {
    Window w;
    w.stage.ui.resize({960, 688}, 2);
    w.tap("Settings", Role::tab);
    const auto place = [&] { return w.stage.find(Role::heading, "Account").origin().y; };
    const double before = place();
    // The page fits into the window here, so the wheel may not move it; room kept for the dock
    // would be one reason to scroll.
    w.stage.ui.input({.kind = Input::wheel, .at = {500, 300}, .by = 120});
    w.stage.wait(1);
    EXPECT_EQ(place(), before);  // there is nothing more to see
}

TEST(Screens, WriteNodesAsPeopleDo) {
    // Case and surrounding spaces don't matter, but a text that isn't the code of a known region
    // gets the globe, and so does an empty one.
    const std::pair<std::string_view, std::string_view> flags[] = {
        {"us", "🇺🇸"}, {" US ", "🇺🇸"}, {"GB", "🇬🇧"}, {"UK", "🌐"},
        {"XX", "🌐"}, {"D ", "🌐"},   {"", "🌐"}};
    for (const auto& [region, flag] : flags)
        EXPECT_EQ(flag_of(region), flag) << region;
    // Zeros at the end of a fraction are dropped, and what isn't a number is shown as it was
    // written.
    const std::pair<std::string_view, std::string_view> rates[] = {
        {"2", "(2x)"}, {"1.0", "(1x)"}, {"1.50", "(1.5x)"}, {"fast", "(fastx)"}};
    for (const auto& [rate, text] : rates)
        EXPECT_EQ(rate_of(NodeInfo{.rate = std::string(rate)}), text);
}

TEST(Screens, KeepNoRoomForDetailsOfANodeThatHasNone) {
    const Stage stage(node_details(NodeInfo{}, "Can't be used"), {300, 100});
    // With no details above it the note starts at the very top, not below an empty line.
    EXPECT_EQ(stage.find(Role::text, "Can't be used").origin().y, 0);
}

}  // namespace
}  // namespace torvale
