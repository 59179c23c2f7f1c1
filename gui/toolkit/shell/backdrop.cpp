/*
 * Finds out on X11 whether a compositor runs and whether it softens what lies behind, and calls
 * on_change_ when either changes. The constructor looks once and then installs a filter for native
 * events, which looks again when one of them concerns this. Without an X11 connection, is_seen()
 * is what is_wayland() says, and nothing is watched.
 */
#include "toolkit/shell/backdrop.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <cstdlib>
#include <memory>
#include <string_view>
#include <utility>

namespace torvale {
namespace {

template <class Reply>
std::unique_ptr<Reply, decltype(&std::free)> owned(Reply* reply) {
    return {reply, std::free};
}

xcb_atom_t atom(xcb_connection_t* desktop, std::string_view name) {
    const auto asked = xcb_intern_atom(desktop, 0, uint16_t(name.size()), name.data());
    const auto reply = owned(xcb_intern_atom_reply(desktop, asked, nullptr));
    return reply ? reply->atom : XCB_ATOM_NONE;
}

}  // namespace

bool is_wayland() {
    return QGuiApplication::platformName().startsWith("wayland");
}

Backdrop::Backdrop(std::function<void()> on_change) : on_change_(std::move(on_change)) {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    now_.is_seen = is_wayland();
    if (x11) desktop_ = x11->connection();
    if (!desktop_) return;
    root_ = xcb_setup_roots_iterator(xcb_get_setup(desktop_)).data->root;
    request_ = atom(desktop_, "_KDE_NET_WM_BLUR_BEHIND_REGION");
    compositor_ = atom(desktop_, "_NET_WM_CM_S0");
    const auto asked = xcb_query_extension(desktop_, 6, "XFIXES");
    // Without the extension, first_event is 0, which the filter takes for no such event.
    if (const auto fixes = owned(xcb_query_extension_reply(desktop_, asked, nullptr)))
        selection_notice_ = fixes->first_event;
    now_ = look();
    qGuiApp->installNativeEventFilter(this);
}

Backdrop::~Backdrop() {
    qGuiApp->removeNativeEventFilter(this);
}

// An empty list stands for the whole window. This needs the X11 connection, which is there
// whenever is_soft() is true.
void Backdrop::ask(uint32_t window) const {
    xcb_change_property(desktop_, XCB_PROP_MODE_REPLACE, window, request_, XCB_ATOM_CARDINAL, 32, 0,
                        nullptr);
}

Backdrop::Offer Backdrop::look() const {  // what a compositor has said outlives it
    // Both questions go out before an answer is awaited, which saves a round trip. None of the
    // property's content is asked for, as its type alone tells whether it exists.
    const auto says =
        xcb_get_property(desktop_, 0, root_, request_, XCB_GET_PROPERTY_TYPE_ANY, 0, 0);
    const auto runs = xcb_get_selection_owner(desktop_, compositor_);
    const auto said = owned(xcb_get_property_reply(desktop_, says, nullptr));
    const auto owner = owned(xcb_get_selection_owner_reply(desktop_, runs, nullptr));
    const bool is_there = owner && owner->owner != XCB_WINDOW_NONE;
    return {is_there, is_there && said && said->type != XCB_ATOM_NONE};
}

// Qt listens to the root window for us.
bool Backdrop::nativeEventFilter(const QByteArray& type, void* event, qintptr*) {
    if (type != "xcb_generic_event_t") return false;
    const auto* change = static_cast<const xcb_property_notify_event_t*>(event);
    // The highest bit only marks events that another client has sent.
    const int kind = change->response_type & 0x7F;
    const bool is_news = (kind == XCB_PROPERTY_NOTIFY && change->window == root_) ||
                         (selection_notice_ && kind == selection_notice_);
    if (is_news && std::exchange(now_, look()) != now_) on_change_();
    // Qt still has to handle the event itself.
    return false;
}

}  // namespace torvale
