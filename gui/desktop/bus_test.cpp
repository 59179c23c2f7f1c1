/*
 * Tests the desktop features against a real message bus, which each test starts for itself in a
 * temporary folder. Small structs play the desktop's side, save where a real keyring daemon does:
 * they offer objects through sd-bus tables, record what they are told and emit signals. Each has a
 * connection of its own, apart from that of the code under test. A connection is served only while
 * Bus::run is spawned for it, so the tests spawn that and then wait with short sleeps until an
 * effect shows.
 */
#include "desktop/tray.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>

#include "async/runtime.h"
#include "async/task_scope.h"
#include "desktop/appearance.h"
#include "desktop/keyring.h"
#include "desktop/notification.h"
#include "platform/child_process.h"
#include "platform/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;

// Starts no services by itself, as the session's would.
constexpr const char* kBusSettings = R"(<busconfig>
    <listen>{}</listen>
    <policy context="default">
        <allow send_destination="*"/>
        <allow receive_sender="*"/>
        <allow own="*"/>
    </policy>
</busconfig>)";

// Runs a test with a message bus of its own, in place of the session's.
template <class Test>
void run_with_bus(Test test) {
    // The environment has to be set before anything opens the bus, as Bus::open() takes no
    // address. It stays set afterwards, but the next test overwrites all three variables.
    const testing::TemporaryFolder folder;
    setenv("XDG_RUNTIME_DIR", folder.path.c_str(), 1);
    setenv("XDG_DATA_HOME", folder.path.c_str(), 1);
    const std::string address = "unix:path=" + (folder.path / "bus").string();
    setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
    folder.write("bus.conf", fmt::format(kBusSettings, address));
    // Captures nothing and gets pointers instead: a coroutine keeps its parameters in its frame,
    // while captures stay in the lambda object and are lost with it.
    Runtime().run([](Test* test, const testing::TemporaryFolder* folder) -> Task<> {
        const auto daemon = *ChildProcess::start(
            "/usr/bin/dbus-daemon",
            {"--nofork", "--config-file=" + (folder->path / "bus.conf").string()}, "");
        // The daemon needs a moment to create its socket, and opening fails until then. The wait
        // has no limit.
        while (!Bus::open())
            co_await sleep(5ms);
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        co_await (*test)(scope);
    }(&test, &folder));
}

std::shared_ptr<Bus> connect(const TaskScope& scope) {
    const auto bus = *Bus::open();
    scope.spawn(Bus::run(bus));
    return bus;
}

// The part of a desktop's panel that programs register their icons with.
struct Panel {
    std::shared_ptr<Bus> bus;
    // The unique bus name of whoever registered last, empty before that. menu() hands out pointers
    // into it, which hold only until it changes.
    std::string program = {};
    bool has_host = true;  // that shows them

    static int add(sd_bus_message* call, void* self, sd_bus_error*) {
        static_cast<Panel*>(self)->program = sd_bus_message_get_sender(call);
        return sd_bus_reply_method_return(call, "");
    }

    static int tell_host(sd_bus*, const char*, const char*, const char*, sd_bus_message* reply,
                         void* self, sd_bus_error*) {
        return sd_bus_message_append(reply, "b", int(static_cast<Panel*>(self)->has_host));
    }

    // Changes the field before the signal goes out, so that a program which asks for the property
    // on hearing it gets the new state.
    void set_host(bool is_there) {
        has_host = is_there;
        sd_bus_emit_signal(
            bus->get(), "/StatusNotifierWatcher", "org.kde.StatusNotifierWatcher",
            is_there ? "StatusNotifierHostRegistered" : "StatusNotifierHostUnregistered", "");
    }

    // sd-bus keeps pointers to the table and to this object, not copies. So the table is static,
    // and the panel must stay where it is while the connection lives.
    void open() {
        static const sd_bus_vtable kTable[] = {
            SD_BUS_VTABLE_START(0),
            SD_BUS_METHOD("RegisterStatusNotifierItem", "s", "", add, SD_BUS_VTABLE_UNPRIVILEGED),
            SD_BUS_PROPERTY("IsStatusNotifierHostRegistered", "b", tell_host, 0, 0),
            SD_BUS_VTABLE_END,
        };
        // The null slot ties the object to the life of the connection. It is added before the name
        // is requested, so whoever sees the name appear finds the object there.
        sd_bus_add_object_vtable(bus->get(), nullptr, "/StatusNotifierWatcher",
                                 "org.kde.StatusNotifierWatcher", kTable, this);
        sd_bus_request_name_async(bus->get(), nullptr, "org.kde.StatusNotifierWatcher", 0, nullptr,
                                  nullptr);
    }

    BusMethod menu(const char* name) const {
        return {program.c_str(), "/Menu", "com.canonical.dbusmenu", name};
    }
};

// Asks for the whole menu, from the root 0 down to any depth (-1), with an empty list of wanted
// properties, and turns each child of the root into its id and text, such as "1026 Exit".
Task<std::vector<std::string>> labels(Panel* panel) {
    const auto layout = co_await panel->bus->call(panel->menu("GetLayout"), "iias", 0, -1, 0);
    std::vector<std::string> labels;
    EXPECT_TRUE(layout) << layout.error().text();
    // EXPECT only notes the failure, and ASSERT can't be used, as its plain return isn't allowed
    // in a coroutine.
    if (!layout) co_return labels;
    sd_bus_message* menu = layout->get();
    // The reply is a revision and then the root item: its id, its properties and its children,
    // each wrapped in a variant. Only the children matter here.
    sd_bus_message_skip(menu, "u");
    sd_bus_message_enter_container(menu, 'r', "ia{sv}av");
    sd_bus_message_skip(menu, "ia{sv}");
    sd_bus_message_enter_container(menu, 'a', "v");
    while (sd_bus_message_enter_container(menu, 'v', "(ia{sv}av)") > 0) {
        int id = 0;
        const char *key = "", *value = "";
        sd_bus_message_enter_container(menu, 'r', "ia{sv}av");
        sd_bus_message_read(menu, "i", &id);
        // Expects exactly one property with a string in it. Its key isn't looked at, so a
        // separator gives "separator" where other items give their label.
        sd_bus_message_read(menu, "a{sv}", 1, &key, "s", &value);
        sd_bus_message_read(menu, "av", 0);
        labels.push_back(std::to_string(id) + " " + value);
        sd_bus_message_exit_container(menu);
        sd_bus_message_exit_container(menu);
    }
    co_return labels;
}

TEST(Tray, ShowsItsMenuToThePanel) {
    run_with_bus([](TaskScope scope) -> Task<> {
        const auto bus = connect(scope), other = connect(scope);

        std::vector<std::string> chosen;
        const auto choose = [&](const char* what) {
            return [&, what](const std::string& token) { chosen.push_back(what + token); };
        };
        Tray tray(bus, choose("icon"));
        // The empty entry in the middle becomes a separator. Ids count from 1024, and the
        // underscore is doubled because a single one marks an access key in such menus.
        tray.show({"quillmont", {}, {{"Log_in", choose("log in")}, {}, {"Exit", choose("exit")}}});
        scope.spawn(tray.run());
        co_await sleep(50ms);
        EXPECT_FALSE(tray.is_visible());

        Panel panel{other};
        panel.open();
        while (!tray.is_visible())
            co_await sleep(5ms);
        EXPECT_THAT(co_await labels(&panel),
                    ElementsAre("1024 Log__in", "1025 separator", "1026 Exit"));

        // The token given first goes with the next choice only: Exit gets "!", and the icon after
        // it gets none. Clicks on the separator 1025 and on 1027, past the last item, must do
        // nothing. Each call is awaited before the next one is made, which fixes the order.
        const BusMethod token{panel.program.c_str(), "/StatusNotifierItem",
                              "org.kde.StatusNotifierItem", "ProvideXdgActivationToken"};
        (void)co_await other->call(token, "s", "!");
        (void)co_await other->call(panel.menu("Event"), "isvu", 1026, "clicked", "i", 0, 0);
        (void)co_await other->call(panel.menu("Event"), "isvu", 1025, "clicked", "i", 0, 0);
        (void)co_await other->call(panel.menu("Event"), "isvu", 1027, "clicked", "i", 0, 0);
        (void)co_await other->call({panel.program.c_str(), "/StatusNotifierItem",
                                    "org.kde.StatusNotifierItem", "Activate"},
                                   "ii", 0, 0);
        EXPECT_THAT(chosen, ElementsAre("exit!", "icon"));

        tray.show(
            {"quillmont", {2, std::vector<uint8_t>(16, 255)}, {{"Connect", choose("connect")}}});
        EXPECT_THAT(co_await labels(&panel), ElementsAre("1024 Connect"));
        for (const bool has_host : {false, true}) {
            panel.set_host(has_host);
            for (int i = 0; i < 200 && tray.is_visible() != has_host; ++i)
                co_await sleep(5ms);
            EXPECT_EQ(tray.is_visible(), has_host);
        }
        const auto icon = co_await other->call({panel.program.c_str(), "/StatusNotifierItem",
                                                "org.freedesktop.DBus.Properties", "GetAll"},
                                               "s", "org.kde.StatusNotifierItem");
        EXPECT_TRUE(icon) << icon.error().text();
    });
}

// The part of a desktop that shows messages.
struct MessageBoard {
    static constexpr const char *kName = "org.freedesktop.Notifications",
                                *kPath = "/org/freedesktop/Notifications";

    std::shared_ptr<Bus> bus;
    // A message's id is its place here, counted from 1. Closing empties an entry but keeps it, so
    // later ids don't shift.
    std::vector<std::string> shown = {};

    // A call that replaces something overwrites the newest entry, whichever id it names. The first
    // message gets id 1, one that replaces it gets 1 again, and the next new one gets 2.
    static int notify(sd_bus_message* call, void* self, sd_bus_error*) {
        auto& shown = static_cast<MessageBoard*>(self)->shown;
        uint32_t replaced = 0;
        const char *program, *icon, *title, *text;
        // Reads the first five of eight arguments and leaves the rest. The strings need no
        // defaults, as sd-bus calls the method only with the signature in the table.
        sd_bus_message_read(call, "susss", &program, &replaced, &icon, &title, &text);
        if (!replaced) shown.emplace_back();
        shown.back() = std::string(title) + ": " + text;
        return sd_bus_reply_method_return(call, "u", uint32_t(shown.size()));
    }
    static int close(sd_bus_message* call, void* self, sd_bus_error*) {
        uint32_t id = 0;
        sd_bus_message_read(call, "u", &id);
        static_cast<MessageBoard*>(self)->shown.at(id - 1).clear();
        return sd_bus_reply_method_return(call, "");
    }

    void open() {
        static const sd_bus_vtable kTable[] = {
            SD_BUS_VTABLE_START(0),
            SD_BUS_METHOD("Notify", "susssasa{sv}i", "u", notify, SD_BUS_VTABLE_UNPRIVILEGED),
            SD_BUS_METHOD("CloseNotification", "u", "", close, SD_BUS_VTABLE_UNPRIVILEGED),
            SD_BUS_SIGNAL("ActivationToken", "us", 0),
            SD_BUS_SIGNAL("ActionInvoked", "us", 0),
            SD_BUS_VTABLE_END,
        };
        sd_bus_add_object_vtable(bus->get(), nullptr, kPath, kName, kTable, this);
        sd_bus_request_name(bus->get(), kName, 0);
    }
    // Emits the token first, since it belongs to the action that follows, and signals of one
    // sender arrive in order.
    Task<> press(uint32_t id) {
        sd_bus_emit_signal(bus->get(), kPath, kName, "ActivationToken", "us", id, "token");
        sd_bus_emit_signal(bus->get(), kPath, kName, "ActionInvoked", "us", id, "default");
        co_await sleep(50ms);
    }
};

TEST(Notification, IsTheNewestOneOnly) {
    run_with_bus([](TaskScope scope) -> Task<> {
        // Opened without connect(), as board.open() blocks until it has the name, and Bus::run
        // should start on the connection only after that.
        MessageBoard board{*Bus::open()};
        board.open();
        scope.spawn(Bus::run(board.bus));
        std::vector<std::string> pressed;
        Notification notification(connect(scope),
                                  [&](const std::string& token) { pressed.push_back(token); });
        scope.spawn(notification.run());

        notification.show("Not connected", "Try <again> & again.");
        co_await sleep(50ms);
        EXPECT_THAT(board.shown, ElementsAre("Not connected: Try &lt;again> &amp; again."));
        notification.show("Not connected", "No.");
        co_await sleep(50ms);
        // Still a single entry: the second message named the first as the one to replace.
        EXPECT_THAT(board.shown, ElementsAre("Not connected: No."));
        co_await board.press(2);
        co_await board.press(1);
        EXPECT_THAT(pressed, ElementsAre("token"));

        notification.hide();
        co_await sleep(50ms);
        EXPECT_THAT(board.shown, ElementsAre(""));
        // After hide() nothing is left to replace, so the same text comes as a new message with id
        // 2.
        notification.show("Not connected", "No.");
        co_await sleep(50ms);
        EXPECT_THAT(board.shown, ElementsAre("", "Not connected: No."));
    });
}

TEST(Keyring, KeepsSecrets) {
    run_with_bus([](TaskScope scope) -> Task<> {
        Keyring keyring(connect(scope));
        EXPECT_FALSE(co_await keyring.read("key"));  // there is none yet

        const auto daemon =
            *ChildProcess::start("/usr/bin/gnome-keyring-daemon",
                                 {"--foreground", "--unlock", "--components=secrets"}, "password");
        while (!co_await keyring.write("key", "first"))
            co_await sleep(20ms);
        // The length is given because a plain literal would end at the zero byte: 3 + 1 + 2 = 6.
        // Using the same key again shows that the first value is replaced.
        const auto written = co_await keyring.write("key", std::string("sec\0nd", 6));
        EXPECT_TRUE(written) << written.error().text();
        EXPECT_EQ(co_await keyring.read("key"), std::string("sec\0nd", 6));
        EXPECT_EQ(co_await keyring.read("other"), std::nullopt);
    });
}

// A keyring that is locked, and goes as soon as it should ask for the password.
struct FragileKeyring {
    static constexpr const char* kName = "org.freedesktop.secrets";

    std::shared_ptr<Bus> bus;

    // Unlocks nothing, hence the list with count 0, and names the object at /prompt as the one
    // that will ask the user.
    static int unlock(sd_bus_message* call, void*, sd_bus_error*) {
        return sd_bus_reply_method_return(call, "aoo", 0, "/prompt");
    }
    // Gives up the name before it replies, and never signals that the prompt is completed. So the
    // caller can learn only from the loss of the name that no answer will come.
    static int prompt(sd_bus_message* call, void* self, sd_bus_error*) {
        sd_bus_release_name_async(static_cast<FragileKeyring*>(self)->bus->get(), nullptr, kName,
                                  nullptr, nullptr);
        return sd_bus_reply_method_return(call, "");
    }

    void open() {
        static const sd_bus_vtable kService[] = {
            SD_BUS_VTABLE_START(0),
            SD_BUS_METHOD("Unlock", "ao", "aoo", unlock, SD_BUS_VTABLE_UNPRIVILEGED),
            SD_BUS_VTABLE_END,
        };
        static const sd_bus_vtable kPrompt[] = {
            SD_BUS_VTABLE_START(0),
            SD_BUS_METHOD("Prompt", "s", "", prompt, SD_BUS_VTABLE_UNPRIVILEGED),
            SD_BUS_VTABLE_END,
        };
        sd_bus_add_object_vtable(bus->get(), nullptr, "/org/freedesktop/secrets",
                                 "org.freedesktop.Secret.Service", kService, this);
        sd_bus_add_object_vtable(bus->get(), nullptr, "/prompt", "org.freedesktop.Secret.Prompt",
                                 kPrompt, this);
        sd_bus_request_name_async(bus->get(), nullptr, kName, 0, nullptr, nullptr);
    }
};

TEST(Keyring, MayGoWhileItAsksTheUser) {
    run_with_bus([](TaskScope scope) -> Task<> {
        Keyring keyring(connect(scope));
        FragileKeyring fragile{connect(scope)};
        fragile.open();
        Result<> written;
        // The name is requested without waiting, so the first tries may come too early and fail as
        // Other. Any other kind of error ends the loop.
        do
            written = co_await keyring.write("key", "secret");
        while (written.error().kind == ErrorKind::Other);  // it isn't there yet
        EXPECT_EQ(written.error().kind, ErrorKind::NotConnected) << written.error().text();
    });
}

// Knows how large the user wants text, and how dark.
struct Settings {
    static constexpr const char *kName = "org.freedesktop.portal.Desktop",
                                *kPath = "/org/freedesktop/portal/desktop",
                                *kInterface = "org.freedesktop.portal.Settings";

    std::shared_ptr<Bus> bus;
    double text_scale;
    // 1 is the portal's value for a preference for dark, 0 for none.
    uint32_t scheme = 0;
    bool gets_dark = false;  // once the scheme has been read

    // Matches by the name alone, not by the group. The value is a variant within a variant, hence
    // "v" twice.
    static int read(sd_bus_message* call, void* data, sd_bus_error* error) {
        auto& self = *static_cast<Settings*>(data);
        const char *group = "", *name = "";
        sd_bus_message_read(call, "ss", &group, &name);
        if (std::string_view(name) == "text-scaling-factor")
            return sd_bus_reply_method_return(call, "v", "v", "d", self.text_scale);
        if (std::string_view(name) == "color-scheme")
            return sd_bus_reply_method_return(call, "v", "v", "u", self.scheme);
        // Reached when some third setting is asked for. If that comes after the scheme was read,
        // the reader holds the old 0 while the signal for 1 is already out, and has to read again.
        // The exchange makes this happen once.
        if (std::exchange(self.gets_dark, false)) {
            self.scheme = 1;
            sd_bus_emit_signal(self.bus->get(), kPath, kInterface, "SettingChanged", "ssv", group,
                               "color-scheme", "u", self.scheme);
        }
        return sd_bus_error_set(error, "org.freedesktop.portal.Error.NotFound", "unknown");
    }

    void open() {
        static const sd_bus_vtable kTable[] = {
            SD_BUS_VTABLE_START(0),
            SD_BUS_METHOD("Read", "ss", "v", read, SD_BUS_VTABLE_UNPRIVILEGED),
            SD_BUS_VTABLE_END,
        };
        sd_bus_add_object_vtable(bus->get(), nullptr, kPath, kInterface, kTable, this);
        sd_bus_request_name_async(bus->get(), nullptr, kName, 0, nullptr, nullptr);
    }
    void change(double scale) {
        text_scale = scale;
        sd_bus_emit_signal(bus->get(), kPath, kInterface, "SettingChanged", "ssv",
                           "org.gnome.desktop.interface", "text-scaling-factor", "d", scale);
    }
};

TEST(Appearance, FollowsTheDesktop) {
    run_with_bus([](TaskScope scope) -> Task<> {
        Settings settings{connect(scope), 1.25};
        settings.open();
        co_await sleep(50ms);
        Appearance now;
        scope.spawn(follow_appearance(connect(scope), [&](Appearance told) { now = told; }));
        // The first turn leaves the scale at 1.25, the second goes to 1.5, and each waits for at
        // most 1000 times 5 ms, or 5 s. Comparing whole appearances also checks that the other
        // fields keep their defaults.
        for (const double scale : {1.25, 1.5}) {
            settings.change(scale);
            for (int i = 0; i < 1000 && now.text_scale != scale; ++i)
                co_await sleep(5ms);
            EXPECT_EQ(now, (Appearance{.text_scale = scale}));
        }
        // Set before the change, as the reads that its signal brings about are what turn the
        // scheme dark.
        settings.gets_dark = true;
        settings.change(1);
        for (int i = 0; i < 200 && !now.dark; ++i)
            co_await sleep(5ms);
        EXPECT_TRUE(now.dark);
    });
}

}  // namespace
}  // namespace torvale
