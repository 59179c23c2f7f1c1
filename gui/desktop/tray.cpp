/*
 * Offers an icon and its menu as two objects on the message bus, which the desktop's panel reads
 * and calls. Both draw on the content that show stores: show swaps it and sends signals for what
 * looks different, and the panel then asks for the new values through the handlers in Calls. The
 * loop in run registers the icon with the watcher, and does so again at each change there. A token
 * for raising a window arrives in a call of its own and is kept until the next click uses it up.
 */
#include "desktop/tray.h"

#include <fmt/format.h>

#include <string_view>
#include <utility>

#include "log/log.h"

namespace torvale {
namespace {

constexpr const char* kItemPath = "/StatusNotifierItem";
constexpr const char* kItem = "org.kde.StatusNotifierItem";
constexpr const char* kMenuPath = "/Menu";
constexpr const char* kMenu = "com.canonical.dbusmenu";
constexpr const char* kWatcher = "org.kde.StatusNotifierWatcher";
constexpr const char* kWatcherPath = "/StatusNotifierWatcher";
// An item's number is this plus its place in the menu, so the third is 1026. It must not be 0,
// which stands for the menu's root. After a change of the menu the same number can mean another
// item.
constexpr int kFirstId = 1024;  // of the menu's items

}  // namespace

// The handlers that sd-bus calls. As a nested type it may use Tray's private members, and `data`
// is the Tray that its constructor passed along with the tables.
struct Tray::Calls {
    static Tray& tray(void* data) { return *static_cast<Tray*>(data); }

    // Writes a list of pictures with one entry, or with none if the size is 0. The pixels must
    // fill the square: a size of 2 needs 2 * 2 * 4 = 16 bytes.
    static void append_icon(sd_bus_message* reply, const TrayIcon& icon) {
        sd_bus_message_open_container(reply, 'a', "(iiay)");
        if (icon.size > 0) {
            sd_bus_message_open_container(reply, 'r', "iiay");
            sd_bus_message_append(reply, "ii", icon.size, icon.size);
            sd_bus_message_append_array(reply, 'y', icon.pixels.data(), icon.pixels.size());
            sd_bus_message_close_container(reply);
        }
        sd_bus_message_close_container(reply);
    }

    // Answers for every property in kItemTable. IconPixmap has no test of its own and is what
    // remains at the end, so a property added to the table needs a branch above that.
    static int read_item(sd_bus*, const char*, const char*, const char* name, sd_bus_message* reply,
                         void* data, sd_bus_error*) {
        const TrayContent& content = tray(data).content_;
        const std::string_view property = name;
        if (property == "Category") return sd_bus_message_append(reply, "s", "ApplicationStatus");
        if (property == "Id") return sd_bus_message_append(reply, "s", "quillmont");
        if (property == "Title") return sd_bus_message_append(reply, "s", content.title.c_str());
        if (property == "Status") return sd_bus_message_append(reply, "s", "Active");
        if (property == "ItemIsMenu") return sd_bus_message_append(reply, "b", 0);
        if (property == "Menu") return sd_bus_message_append(reply, "o", kMenuPath);
        // The four parts are an icon's name, its pictures, a title and a text. Only the title is
        // filled, which is why show announces a new tooltip whenever the title changes.
        if (property == "ToolTip") {
            sd_bus_message_open_container(reply, 'r', "sa(iiay)ss");
            sd_bus_message_append(reply, "s", "");
            append_icon(reply, {});
            sd_bus_message_append(reply, "ss", content.title.c_str(), "");
            return sd_bus_message_close_container(reply);
        }
        append_icon(reply, content.icon);
        return 0;
    }

    static int activate(sd_bus_message* call, void* data, sd_bus_error*) {
        // Taking the token out leaves an empty one behind, so it can't serve a second click.
        tray(data).on_activate_(std::exchange(tray(data).token_, {}));
        return sd_bus_reply_method_return(call, "");
    }
    static int take_token(sd_bus_message* call, void* data, sd_bus_error*) {
        const char* token = "";
        sd_bus_message_read(call, "s", &token);
        tray(data).token_ = token;
        return sd_bus_reply_method_return(call, "");
    }
    // The panel gets its answer but nothing happens. It draws the menu by itself, from the object
    // that the "Menu" property names.
    static int ignore(sd_bus_message* call, void*, sd_bus_error*) {
        return sd_bus_reply_method_return(call, "");
    }

    static int read_menu(sd_bus*, const char*, const char*, const char* name, sd_bus_message* reply,
                         void*, sd_bus_error*) {
        const std::string_view property = name;
        if (property == "Version") return sd_bus_message_append(reply, "u", 3);
        if (property == "TextDirection") return sd_bus_message_append(reply, "s", "ltr");
        if (property == "Status") return sd_bus_message_append(reply, "s", "normal");
        // What remains is IconThemePath, an empty list.
        return sd_bus_message_append(reply, "as", 0);
    }

    // Writes exactly one property for each number. One outside the menu is described as a parent
    // of others, which is meant for the root, 0. With three items 1026 is the last, and 1027
    // already falls in that case.
    static void append_properties(sd_bus_message* reply, const Tray& tray, int id) {
        const auto& menu = tray.content_.menu;
        if (id < kFirstId || id - kFirstId >= int(menu.size()))
            sd_bus_message_append(reply, "a{sv}", 1, "children-display", "s", "submenu");
        else if (const TrayItem& item = menu[id - kFirstId]; item.label.empty())
            sd_bus_message_append(reply, "a{sv}", 1, "type", "s", "separator");
        else
            sd_bus_message_append(reply, "a{sv}", 1, "label", "s", escaped(item.label).c_str());
    }

    // An underscore stands before the key that chooses an item.
    static std::string escaped(std::string_view label) {
        std::string result;
        // "Log_in" becomes "Log__in", which the panel shows with a single underscore.
        for (const char c : label)
            result.append(c == '_' ? 2 : 1, c);
        return result;
    }

    // Sends the revision, then the asked node with its children. Only the parent is read from the
    // call: the depth and the list of wanted properties that follow it change nothing in the
    // reply.
    static int get_layout(sd_bus_message* call, void* data, sd_bus_error*) {
        int parent = 0;
        sd_bus_message_read(call, "i", &parent);
        sd_bus_message* reply = nullptr;
        if (const int code = sd_bus_message_new_method_return(call, &reply); code < 0) return code;
        // Releases the reply on every way out; sending takes a reference of its own.
        const BusMessage owned(reply);
        sd_bus_message_append(reply, "u", tray(data).revision_);
        sd_bus_message_open_container(reply, 'r', "ia{sv}av");
        sd_bus_message_append(reply, "i", parent);
        append_properties(reply, tray(data), parent);
        sd_bus_message_open_container(reply, 'a', "v");
        // Only the root has children; an item gets an empty list.
        const int count = parent == 0 ? int(tray(data).content_.menu.size()) : 0;
        for (int i = 0; i < count; ++i) {
            // Each child is a structure wrapped in a variant, so two containers are opened and two
            // closed. The variant's type has the parentheses, while the structure's contents are
            // given without them.
            sd_bus_message_open_container(reply, 'v', "(ia{sv}av)");
            sd_bus_message_open_container(reply, 'r', "ia{sv}av");
            sd_bus_message_append(reply, "i", kFirstId + i);
            append_properties(reply, tray(data), kFirstId + i);
            sd_bus_message_append(reply, "av", 0);
            sd_bus_message_close_container(reply);
            sd_bus_message_close_container(reply);
        }
        sd_bus_message_close_container(reply);
        sd_bus_message_close_container(reply);
        // Without a bus given, the reply goes out on the one its message belongs to.
        return sd_bus_send(nullptr, reply, nullptr);
    }

    static int get_properties(sd_bus_message* call, void* data, sd_bus_error*) {
        sd_bus_message* reply = nullptr;
        if (const int code = sd_bus_message_new_method_return(call, &reply); code < 0) return code;
        const BusMessage owned(reply);
        sd_bus_message_open_container(reply, 'a', "(ia{sv})");
        sd_bus_message_enter_container(call, 'a', "i");
        // Reads numbers from the call while it writes the reply; each message keeps its own
        // position. It stops at the end of the list or at an error.
        for (int id; sd_bus_message_read(call, "i", &id) > 0;) {
            sd_bus_message_open_container(reply, 'r', "ia{sv}");
            sd_bus_message_append(reply, "i", id);
            append_properties(reply, tray(data), id);
            sd_bus_message_close_container(reply);
        }
        sd_bus_message_close_container(reply);
        return sd_bus_send(nullptr, reply, nullptr);
    }

    // Runs an item's action. Other events and numbers outside the menu are dropped before the
    // token is touched, so that the pointer passing over an item doesn't use it up. A separator
    // passes the test, but its default action does nothing.
    static void choose(Tray& tray, int id, std::string_view event) {
        const auto& menu = tray.content_.menu;
        if (event != "clicked" || id < kFirstId || id - kFirstId >= int(menu.size())) return;
        const auto act = menu[id - kFirstId].act;  // it may change the menu
        act(std::exchange(tray.token_, {}));
    }

    static int take_event(sd_bus_message* call, void* data, sd_bus_error*) {
        int id = 0;
        const char* event = "";
        sd_bus_message_read(call, "is", &id, &event);
        choose(tray(data), id, event);
        return sd_bus_reply_method_return(call, "");
    }

    // Several events in one call. Each is checked against the menu as it is by then, since an
    // earlier action may have replaced it.
    static int take_events(sd_bus_message* call, void* data, sd_bus_error*) {
        sd_bus_message_enter_container(call, 'a', "(isvu)");
        while (sd_bus_message_enter_container(call, 'r', "isvu") > 0) {
            int id = 0;
            const char* event = "";
            sd_bus_message_read(call, "is", &id, &event);
            // The rest of the structure has to be read too, or it couldn't be left and the loop
            // would not reach the next event.
            sd_bus_message_skip(call, "vu");
            choose(tray(data), id, event);
            sd_bus_message_exit_container(call);
        }
        // The empty list says that no number was unknown.
        return sd_bus_reply_method_return(call, "ai", 0);
    }

    // False: the panel needn't fetch the menu again before it opens it, as show announces each
    // change.
    static int about_to_show(sd_bus_message* call, void*, sd_bus_error*) {
        return sd_bus_reply_method_return(call, "b", 0);
    }

    static const sd_bus_vtable kItemTable[];
    static const sd_bus_vtable kMenuTable[];
};

// The types written here must match what the handlers read and append. sd-bus turns away a call
// with other arguments before the handler runs. The zero offsets matter as well: sd-bus adds them
// to the pointer it passes, which must remain the Tray itself.
const sd_bus_vtable Tray::Calls::kItemTable[] = {
    SD_BUS_VTABLE_START(0),
    SD_BUS_PROPERTY("Category", "s", read_item, 0, 0),
    SD_BUS_PROPERTY("Id", "s", read_item, 0, 0),
    SD_BUS_PROPERTY("Title", "s", read_item, 0, 0),
    SD_BUS_PROPERTY("Status", "s", read_item, 0, 0),
    SD_BUS_PROPERTY("IconPixmap", "a(iiay)", read_item, 0, 0),
    SD_BUS_PROPERTY("ToolTip", "(sa(iiay)ss)", read_item, 0, 0),
    SD_BUS_PROPERTY("ItemIsMenu", "b", read_item, 0, 0),
    SD_BUS_PROPERTY("Menu", "o", read_item, 0, 0),
    SD_BUS_METHOD("Activate", "ii", "", activate, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("SecondaryActivate", "ii", "", activate, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("ContextMenu", "ii", "", ignore, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("Scroll", "is", "", ignore, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("ProvideXdgActivationToken", "s", "", take_token, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_SIGNAL("NewTitle", "", 0),
    SD_BUS_SIGNAL("NewIcon", "", 0),
    SD_BUS_SIGNAL("NewToolTip", "", 0),
    SD_BUS_VTABLE_END,
};

const sd_bus_vtable Tray::Calls::kMenuTable[] = {
    SD_BUS_VTABLE_START(0),
    SD_BUS_PROPERTY("Version", "u", read_menu, 0, 0),
    SD_BUS_PROPERTY("TextDirection", "s", read_menu, 0, 0),
    SD_BUS_PROPERTY("Status", "s", read_menu, 0, 0),
    SD_BUS_PROPERTY("IconThemePath", "as", read_menu, 0, 0),
    SD_BUS_METHOD("GetLayout", "iias", "u(ia{sv}av)", get_layout, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("GetGroupProperties", "aias", "a(ia{sv})", get_properties,
                  SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("Event", "isvu", "", take_event, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("EventGroup", "a(isvu)", "ai", take_events, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("AboutToShow", "i", "b", about_to_show, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_SIGNAL("LayoutUpdated", "ui", 0),
    SD_BUS_VTABLE_END,
};

// Both objects hold `this`, so the Tray must stay at its address while the slots live.
Tray::Tray(std::shared_ptr<Bus> bus, TrayAction on_activate)
    : bus_(std::move(bus)), on_activate_(std::move(on_activate)) {
    sd_bus_slot* slot = nullptr;
    // A slot is kept only on success. After a failure the variable could still hold the previous
    // one, which would then be owned twice.
    if (sd_bus_add_object_vtable(bus_->get(), &slot, kItemPath, kItem, Calls::kItemTable, this) >=
        0)
        objects_.emplace_back(slot);
    if (sd_bus_add_object_vtable(bus_->get(), &slot, kMenuPath, kMenu, Calls::kMenuTable, this) >=
        0)
        objects_.emplace_back(slot);
}

void Tray::show(TrayContent content) {
    // The new content is in place before any signal goes out, so a panel that reads at once gets
    // the new values.
    const TrayContent before = std::exchange(content_, std::move(content));
    const auto tell = [&](const char* signal) {
        sd_bus_emit_signal(bus_->get(), kItemPath, kItem, signal, "");
    };
    if (content_.title != before.title) tell("NewTitle"), tell("NewToolTip");
    if (content_.icon != before.icon) tell("NewIcon");
    // Items compare by label alone, so new actions under the same labels send nothing yet are
    // already stored. The revision starts at 1, so the first change sends 2; the 0 after it names
    // the root, which means the whole menu.
    if (content_.menu != before.menu)
        sd_bus_emit_signal(bus_->get(), kMenuPath, kMenu, "LayoutUpdated", "ui", ++revision_, 0);
}

// The watcher may run where no panel shows what it knows. Some don't tell.
Task<bool> Tray::has_panel() {
    const auto answer =
        co_await bus_->call({kWatcher, kWatcherPath, "org.freedesktop.DBus.Properties", "Get"},
                            "ss", kWatcher, "IsStatusNotifierHostRegistered");
    // Stays 1 if the call fails or its answer can't be read, so a watcher that doesn't tell counts
    // as having a panel.
    int shown = 1;
    if (answer) sd_bus_message_read(answer->get(), "v", "b", &shown);
    co_return shown;
}

Task<> Tray::run() {
    News panel_changed;
    const auto hear = [&](const char* signal) {
        return bus_->hear({kWatcher, kWatcherPath, kWatcher, signal}, &panel_changed);
    };
    // Set up before the first registration, so that a watcher starting meanwhile is noticed. They
    // point to `panel_changed`, which is declared earlier and so outlives them.
    const BusSlot slots[] = {bus_->watch(kWatcher, &panel_changed),
                             hear("StatusNotifierHostRegistered"),
                             hear("StatusNotifierHostUnregistered")};
    // `first` only keeps the log to one line; the registration is repeated after every change, as
    // a restarted watcher knows nothing of the icon.
    for (bool first = true;; first = false) {
        const auto registered = co_await bus_->call(
            {kWatcher, kWatcherPath, kWatcher, "RegisterStatusNotifierItem"}, "s", kItemPath);
        // The panel is asked about only once the registration has worked.
        is_visible_ = registered && co_await has_panel();
        if (!is_visible_ && first)
            log_info("this desktop has no tray: {}",
                     registered ? "nothing shows it" : registered.error().text());
        co_await panel_changed.next();
    }
}

}  // namespace torvale
