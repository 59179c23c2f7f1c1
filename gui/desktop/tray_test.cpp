/*
 * Tests the tray over a real message bus that it starts for itself. One connection plays the
 * program and another the desktop's panel, so each check passes through the actual messages. The
 * private bus must exist before a connection is opened, since its address is handed over in the
 * environment.
 */
#include "desktop/tray.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "async/runtime.h"
#include "async/task_scope.h"

namespace torvale {
namespace {

using ::testing::ElementsAre;

// A message bus of the test's own, in place of the session's.
class PrivateBus {
  public:
    // The daemon writes its address and then its process number, a line each, to the pipe. Reading
    // them also waits until it has started.
    PrivateBus()
        : output_(popen("dbus-daemon --session --nofork --print-address=1 --print-pid=1", "r")) {
        std::array<char, 1024> line{};
        if (fgets(line.data(), line.size(), output_))
            setenv("DBUS_SESSION_BUS_ADDRESS",
                   std::string(line.data()).substr(0, strcspn(line.data(), "\n")).c_str(), 1);
        if (fgets(line.data(), line.size(), output_)) pid_ = atoi(line.data());
    }
    PrivateBus(const PrivateBus&) = delete;
    ~PrivateBus() {
        // Must come before pclose, which waits for the daemon to end and would otherwise wait
        // without end. The test for a positive number matters, as kill with 0 would signal the
        // test's own process group.
        if (pid_ > 0) kill(pid_, SIGTERM);
        pclose(output_);
    }

  private:
    FILE* const output_;
    pid_t pid_ = 0;
};

// The part of a desktop's panel that programs register their icons with.
struct Panel {
    std::shared_ptr<Bus> bus;
    std::string program = {};

    // Remembers the caller's unique bus name, to which the later calls are addressed. The path it
    // sends isn't read, as the test knows it.
    static int add(sd_bus_message* call, void* self, sd_bus_error*) {
        static_cast<Panel*>(self)->program = sd_bus_message_get_sender(call);
        return sd_bus_reply_method_return(call, "");
    }

    // The object is added before the name is requested, so a program that calls as soon as the
    // name appears finds the method. The Panel must stay in place afterwards, as the bus holds its
    // address.
    void open() {
        static const sd_bus_vtable kTable[] = {
            SD_BUS_VTABLE_START(0),
            SD_BUS_METHOD("RegisterStatusNotifierItem", "s", "", add, SD_BUS_VTABLE_UNPRIVILEGED),
            SD_BUS_VTABLE_END,
        };
        sd_bus_add_object_vtable(bus->get(), nullptr, "/StatusNotifierWatcher",
                                 "org.kde.StatusNotifierWatcher", kTable, this);
        sd_bus_request_name_async(bus->get(), nullptr, "org.kde.StatusNotifierWatcher", 0, nullptr,
                                  nullptr);
    }

    BusMethod menu(const char* name) const {
        return {program.c_str(), "/Menu", "com.canonical.dbusmenu", name};
    }
};

// Gives each item as its number and the value of its only property: the label, or "separator" for
// a line. Arguments 0 and -1 ask for everything below the root.
Task<std::vector<std::string>> labels(Panel* panel) {
    const auto layout = co_await panel->bus->call(panel->menu("GetLayout"), "iias", 0, -1, 0);
    std::vector<std::string> labels;
    EXPECT_TRUE(layout) << layout.error().text();
    // The check above records a failure but doesn't end the function.
    if (!layout) co_return labels;
    sd_bus_message* menu = layout->get();
    sd_bus_message_skip(menu, "u");
    sd_bus_message_enter_container(menu, 'r', "ia{sv}av");
    sd_bus_message_skip(menu, "ia{sv}");
    sd_bus_message_enter_container(menu, 'a', "v");
    while (sd_bus_message_enter_container(menu, 'v', "(ia{sv}av)") > 0) {
        int id = 0, count = 0;
        const char *key = "", *value = "";
        sd_bus_message_enter_container(menu, 'r', "ia{sv}av");
        sd_bus_message_read(menu, "i", &id);
        // Works only while the tray sends exactly one property, with a string in it.
        sd_bus_message_read(menu, "a{sv}", 1, &key, "s", &value);
        sd_bus_message_read(menu, "av", 0);
        labels.push_back(std::to_string(id) + " " + value);
        // Leaves the structure, then the variant around it.
        sd_bus_message_exit_container(menu);
        sd_bus_message_exit_container(menu);
        (void)count;
    }
    co_return labels;
}

TEST(Tray, ShowsItsMenuToThePanel) {
    const PrivateBus session;
    Runtime().run([]() -> Task<> {
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        const auto bus = *Bus::open(), other = *Bus::open();
        scope.spawn(Bus::run(bus));
        scope.spawn(Bus::run(other));

        std::vector<std::string> chosen;
        const auto choose = [&](const char* what) { return [&, what] { chosen.push_back(what); }; };
        Tray tray(bus, choose("icon"));
        tray.show({"quillmont", {}, {{"Log_in", choose("log in")}, {}, {"Exit", choose("exit")}}});
        scope.spawn(tray.run());
        // Time for the first registration to fail, as nobody owns the watcher's name yet.
        co_await sleep(std::chrono::milliseconds(50));
        EXPECT_FALSE(tray.is_visible());

        Panel panel{other};
        panel.open();
        // The tray has to notice the new watcher by itself. This one has no property to tell of a
        // panel, so the case where the answer is missing is covered too.
        while (!tray.is_visible())
            co_await sleep(std::chrono::milliseconds(5));
        EXPECT_THAT(co_await labels(&panel),
                    ElementsAre("1024 Log__in", "1025 separator", "1026 Exit"));

        (void)co_await other->call(panel.menu("Event"), "isvu", 1026, "clicked", "i", 0, 0);
        (void)co_await other->call(panel.menu("Event"), "isvu", 1025, "clicked", "i", 0, 0);
        (void)co_await other->call(panel.menu("Event"), "isvu", 1027, "clicked", "i", 0, 0);
        (void)co_await other->call({panel.program.c_str(), "/StatusNotifierItem",
                                    "org.kde.StatusNotifierItem", "Activate"},
                                   "ii", 0, 0);
        // Of the four calls two leave a trace: 1025 is the separator and 1027 lies past the last
        // item, 1026.
        EXPECT_THAT(chosen, ElementsAre("exit", "icon"));

        // The loop is still running, and show alone must be enough. The number 1024 now belongs to
        // another item.
        tray.show(
            {"quillmont", {2, std::vector<uint8_t>(16, 255)}, {{"Connect", choose("connect")}}});
        EXPECT_THAT(co_await labels(&panel), ElementsAre("1024 Connect"));
        // Asks for all properties at once, so each getter runs, now with a picture to send. Only
        // success is checked, not the values.
        const auto icon = co_await other->call({panel.program.c_str(), "/StatusNotifierItem",
                                                "org.freedesktop.DBus.Properties", "GetAll"},
                                               "s", "org.kde.StatusNotifierItem");
        EXPECT_TRUE(icon) << icon.error().text();
    }());
}

}  // namespace
}  // namespace torvale
