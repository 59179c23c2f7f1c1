/*
 * Puts a Ui into a window of the desktop. Surface is the Qt window: it turns mouse, touch and key
 * events into input for the Ui, and a timer runs its frames, each of which either asks for a
 * repaint or sets the timer for the next. Window steers the surface from outside, and replaces it
 * when its pixels must begin or cease to let things through. What the desktop makes of it all is
 * read back into state_ by tell_state(). start_windows() has to come before any window, and
 * host_windows() then runs Qt's loop and the program's own together.
 */
#include "toolkit/shell/window.h"

#include <QAbstractEventDispatcher>
#include <QAccessible>
#include <QClipboard>
#include <QCursor>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QIcon>
#include <QInputMethod>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <QRasterWindow>
#include <QScreen>
#include <QSocketNotifier>
#include <QTimer>
#include <algorithm>
#include <cmath>
#include <utility>

#include "toolkit/shell/backdrop.h"
#include "toolkit/shell/keyboard.h"
#include "toolkit/shell/reader.h"

namespace torvale {

namespace {

// The least time between two frames, in seconds.
constexpr double kFrame = 1.0 / 60;

Rect ours(const QRect& r) {
    return {double(r.x()), double(r.y()), double(r.width()), double(r.height())};
}

// Outward to whole units, so that a repaint misses no part of what has changed.
QRect whole(Rect r) {
    return QRectF(r.x, r.y, r.width, r.height).toAlignedRect();
}

// One that fits the screen it comes on, with some room around it.
QSize fitting(Size wanted) {
    const QSize size(int(wanted.width), int(wanted.height));
    const QScreen* screen = QGuiApplication::primaryScreen();
    // Each side is limited by itself: where 1920 by 1040 are available, a wish for 2000 by 600
    // becomes 1728 by 600.
    return screen ? size.boundedTo(screen->availableSize() * 0.9) : size;
}

}  // namespace

class Window::Surface final : public QRasterWindow {
  public:
    explicit Surface(torvale::Window& owner) : owner_(owner) {
        clock_.start();
        timer_.setSingleShot(true);
        timer_.setTimerType(Qt::PreciseTimer);
        connect(&timer_, &QTimer::timeout, this, [this] { frame(); });
        connect(this, &QWindow::screenChanged, this, [this] { fit(); });
        // Qt sends the wish to quit to the application, not to a window, so eventFilter() has to
        // listen there.
        qApp->installEventFilter(this);
    }
    // In place of another one: whether pixels let anything through is settled as a window begins.
    Surface(const Surface& before, bool lets_through, bool is_soft) : Surface(before.owner_) {
        // The clock goes on rather than starting anew, so the times that the Ui gets don't jump
        // back.
        clock_ = before.clock_, last_ = before.last_;
        is_soft_ = is_soft;
        QSurfaceFormat pixels = before.requestedFormat();
        // With 8 bits hasAlpha() is true, with -1 it's false. Window::adapt() and paint_edge()
        // read it from there. It has to be set before the native window is made.
        pixels.setAlphaBufferSize(lets_through ? 8 : -1);
        setFormat(pixels);
        setTitle(before.title());
        setFlags(before.flags());
        setMinimumSize(before.minimumSize());
        resize(before.size());
        // A copy, since the calls below can cause events in which tell_state() overwrites the
        // original.
        const WindowState state = *owner_.state_;  // without a place, the desktop finds one
        if (before.handle() || !before.position().isNull()) put(state.place, state.scale);
        setWindowStates(before.windowStates());
        constexpr const char* kStaysBehind = "_q_showWithoutActivating";
        // Qt looks at this property when a window is shown. A window that didn't have the focus
        // thus doesn't take it by being replaced. It's reset below, so that later showings
        // activate as usual.
        setProperty(kStaysBehind, !before.isActive());
        setVisible(before.isVisible());
        setProperty(kStaysBehind, false);
        if (before.isActive()) requestActivate();
    }

    void schedule() {  // nothing runs while nothing moves
        if (!isExposed()) return;
        // The next frame comes when the Ui wants it, but no sooner than one frame after the last.
        // With last_ at 2.000 and now at 2.010 that's 6.7 ms, rounded up to 7 so that the timer
        // isn't early. If the Ui is due at infinity, no timer is started.
        double wait = std::max(ui_.due(), last_ + kFrame) - now();
        if (std::isfinite(wait)) timer_.start(std::max(0, int(std::ceil(wait * 1000))));
    }
    // Begins with the state as it was, because place and scale are renewed only while the window
    // is neither minimized, maximized nor full screen. So they keep the place to which it can
    // return.
    void tell_state() {
        WindowState now = *owner_.state_;
        now.shown = isVisible();
        now.minimized = windowStates() & Qt::WindowMinimized;
        now.maximized = windowStates() & Qt::WindowMaximized;
        now.full_screen = windowStates() & Qt::WindowFullScreen;
        now.on_top = flags() & Qt::WindowStaysOnTopHint;
        now.has_focus = isActive();
        now.is_free = !is_wayland();
        if (windowStates() == Qt::WindowNoState) {
            now.scale = devicePixelRatio();
            now.place = ours(geometry());
            const QPointF corner = screen()->geometry().topLeft();  // in pixels, unlike the rest
            // Makes place times scale the place in pixels. On a screen that begins at 1920 with
            // scale 2, an x of 2020 lies 100 units in, so at pixel 2120: 2020 + 960 - 1920 = 1060,
            // and twice that is 2120. put() does the reverse.
            now.place.x += corner.x() / now.scale - corner.x();
            now.place.y += corner.y() / now.scale - corner.y();
        }
        owner_.state_ = now;
    }
    // Where it was if the screens show all of it, or else whole on the one that it was on for the
    // most part, as far as that has room for it.
    void put(Rect place, double scale) {
        const QRectF pixels(place.x * scale, place.y * scale, place.width * scale,
                            place.height * scale);
        // The screen with the pointer, or else the primary one, is just for a place that no screen
        // shows.
        QScreen* home = QGuiApplication::screenAt(QCursor::pos());
        if (!home) home = QGuiApplication::primaryScreen();
        QRect area({}, whole(place).size());
        area.moveCenter(home->availableGeometry().center());
        double most = 0;
        QRegion rooms;
        for (QScreen* screen : QGuiApplication::screens()) {
            const QPointF corner = screen->geometry().topLeft();
            const double its_scale = screen->devicePixelRatio();
            const QRectF room = screen->availableGeometry();
            rooms += screen->availableGeometry();
            // The free part of the screen in pixels, as the saved place is. The corner of a screen
            // is in pixels already, so only the distance from it is scaled.
            const QRectF seen = pixels & QRectF(corner + (room.topLeft() - corner) * its_scale,
                                                room.size() * its_scale);
            // The screen that shows the largest part wins; if two show equally much, the first
            // does.
            if (seen.width() * seen.height() <= most) continue;
            most = seen.width() * seen.height(), home = screen;
            // Back from pixels to Qt's units: pixel 2120 on the screen at 1920 with scale 2 is
            // 1920 + 200 / 2 = 2020.
            area.moveTopLeft((corner + (pixels.topLeft() - corner) / its_scale).toPoint());
        }
        // Compared with the rooms of all screens together, so a window that lies across two of
        // them may stay.
        if (most == 0 || !(QRegion(area) - rooms).isEmpty()) {
            const QRect room = home->availableGeometry();
            // Shrunk first, or the upper limit for std::clamp could be below the lower one, which
            // it doesn't allow. The right of a QRect is its last unit, hence the 1: a width of 800
            // in a room from 0 to 1919 may begin at 1120 at most.
            area.setSize(area.size().boundedTo(room.size()));
            area.moveLeft(std::clamp(area.left(), room.left(), room.right() + 1 - area.width()));
            area.moveTop(std::clamp(area.top(), room.top(), room.bottom() + 1 - area.height()));
        }
        setScreen(home);
        setGeometry(area);
    }

  private:
    double now() const { return double(clock_.nsecsElapsed()) / 1e9; }
    void fit() {
        const double scale = devicePixelRatio();
        // Qt's sizes are whole units, which a broken scale needn't match. At 1.5 a window of 800
        // by 600 is laid out as 800.5 by 600.5, so no strip at its edge is left out; at 2 nothing
        // is added.
        const double rounded = scale == std::floor(scale) ? 0 : 0.5;  // so far the size may be off
        ui_.resize({width() + rounded, height() + rounded}, scale);
        frame();
    }
    void frame() {
        const double time = now();
        // Counts from when the frame was due, not from when it ran: with last_ at 1.000, one that
        // runs at 1.020 is noted as 1.0167, and the next keeps the beat. After a long rest the
        // second term wins: at 5.000 it's 4.983, so missed frames aren't made up for.
        last_ = std::max(last_ + kFrame, time - kFrame);  // a timer that was late delays no other
        Rect part = ui_.frame(time);
        // If something is to be painted, paintEvent() schedules the next frame once that's done.
        // Otherwise no paint event would come of it, and it's done here.
        if (part.empty())
            schedule();
        else
            update(whole(part));
        keyboard_.follow(ui_);
        reader_.follow();
    }
    void paintEvent(QPaintEvent* event) override {
        // The scale has changed since the layout, so the Ui gets the new one first, and painting
        // is left to a later event.
        if (devicePixelRatio() != ui_.scale) return fit();
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setClipRegion(event->region());
        const Rect part = ours(event->region().boundingRect());
        Canvas canvas(painter, ui_.scale, part.grown(1 / ui_.scale));  // it's cut on whole pixels
        ui_.paint(canvas);
        if (flags() & Qt::FramelessWindowHint && windowStates() == Qt::WindowNoState)
            paint_edge(painter);
        // Ended before the callback, so that code from outside doesn't run while a painter is open
        // on the window.
        painter.end();
        // The callback is swapped for an empty one before it's called, so it runs once, even if it
        // leads to another paint.
        std::exchange(owner_.on_first_frame, [] {})();
        schedule();
    }
    // Where nothing else tells the window from others of its colour.
    void paint_edge(QPainter& painter) const {
        const bool is_round = requestedFormat().hasAlpha();
        const double radius = is_round ? 12 : 0;
        const QRectF all(0, 0, width(), height());
        if (is_round) {
            QPainterPath inside, corners;
            inside.addRoundedRect(all, radius, radius);
            corners.addRect(all);
            // Takes away from what is there as much as the source is opaque. Black is fully so,
            // which leaves the corners transparent; its colour doesn't count.
            painter.setCompositionMode(QPainter::CompositionMode_DestinationOut);
            painter.fillPath(corners - inside, Qt::black);
            painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
        }
        painter.setPen(QPen(QColor(128, 128, 128, 128), 1));
        // Moved in by half a unit, as the pen is one wide and centred on its path: it covers 0 to
        // 1 rather than being cut in half by the edge.
        painter.drawRoundedRect(all.adjusted(0.5, 0.5, -0.5, -0.5), radius, radius);
    }
    void resizeEvent(QResizeEvent*) override { fit(), tell_state(); }
    void moveEvent(QMoveEvent*) override { tell_state(); }

    // Of the keys, only the right mouse button comes through here, as "Menu" with a place. Whether
    // it's a finger is read from finger_, so touch() has to set that before a press and keep it
    // until after the release.
    void pointer(Input::Kind kind, QPointF at, const QPointerEvent& event, double by = 0) {
        ui_.input({.kind = kind,
                   .at = {at.x(), at.y()},
                   .by = by,
                   .text = kind == Input::key ? "Menu" : "",
                   .time = now(),
                   .shift = bool(event.modifiers() & Qt::ShiftModifier),
                   .finger = finger_.has_value()});
    }
    bool press(QPointF at, const QPointerEvent& event) {  // says whether that's for what is inside
        // The desktop takes over and sizes the window. With false the caller notes no press, so no
        // drag or release follows from it.
        if (const Qt::Edges edges = edges_at(at)) return startSystemResize(edges), false;
        // Text that is still being composed is finished while its box is the one that writes; the
        // press may change that.
        if (ui_.writing()) QGuiApplication::inputMethod()->commit();
        return pointer(Input::press, at, event), true;
    }
    // Without a frame, the window's own edges take its place.
    Qt::Edges edges_at(QPointF at) const {
        constexpr double kGrip = 5;
        Qt::Edges edges;
        if (!(flags() & Qt::FramelessWindowHint) || windowStates() != Qt::WindowNoState)
            return edges;
        // In a window 800 wide the grips are x below 5 and from 795 on. Near a corner two edges
        // are set, and it's sized both ways.
        edges.setFlag(Qt::LeftEdge, at.x() < kGrip);
        edges.setFlag(Qt::RightEdge, at.x() >= width() - kGrip);
        edges.setFlag(Qt::TopEdge, at.y() < kGrip);
        edges.setFlag(Qt::BottomEdge, at.y() >= height() - kGrip);
        return edges;
    }
    // Expects at least one edge. At a corner, left and top are both set or both not for the
    // diagonal from top left to bottom right, and differ for the other.
    static Qt::CursorShape shape_of(Qt::Edges edges) {
        const bool left = edges & Qt::LeftEdge, top = edges & Qt::TopEdge;
        const bool across = left || (edges & Qt::RightEdge);
        if (!across) return Qt::SizeVerCursor;
        if (!top && !(edges & Qt::BottomEdge)) return Qt::SizeHorCursor;
        return left == top ? Qt::SizeFDiagCursor : Qt::SizeBDiagCursor;
    }

    void mousePressEvent(QMouseEvent* event) override {
        if (finger_) return;
        const QPointF at = event->position();
        if (event->button() == Qt::LeftButton) pressed_ = press(at, *event);
        if (event->button() == Qt::BackButton) ui_.input({.kind = Input::key, .text = "Escape"});
        if (event->button() != Qt::RightButton) return;
        if (ui_.writing()) QGuiApplication::inputMethod()->commit();
        pointer(Input::key, at, *event);
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        const QPointF at = event->position();
        // While the button is held, moves are drags and don't hover.
        if (pressed_ && event->buttons() & Qt::LeftButton) return pointer(Input::drag, at, *event);
        // A press is noted but the button isn't down, so its release went elsewhere, as when the
        // desktop moves the window after Window::move(). The Ui is told to drop the press.
        if (std::exchange(pressed_, false)) pointer(Input::cancel, at, *event);  // the desktop's
        hover(Point{at.x(), at.y()});
    }
    void mouseReleaseEvent(QMouseEvent* event) override {
        const QPointF at = event->position();
        // The order of the two tests matters: the release of another button leaves pressed_ as it
        // is. A press that went to an edge isn't noted, so its release is ignored.
        if (event->button() != Qt::LeftButton || !std::exchange(pressed_, false)) return;
        pointer(Input::release, at, *event);
        hover(Point{at.x(), at.y()});
    }
    void wheelEvent(QWheelEvent* event) override {
        // Touchpads may give pixels, which are taken as they are. A wheel gives 120 for a notch,
        // which becomes 96 units. The sign is turned: an angle of 120 gives -96, one of -60 gives
        // 48.
        double fine = event->pixelDelta().y(), notches = event->angleDelta().y() / 120.0;
        pointer(Input::wheel, event->position(), *event, fine ? -fine : -96 * notches);
    }
    // The first finger does what a mouse does. Others are ignored as long as it's there.
    void touch(const QTouchEvent& event) {
        // Told before finger_ is reset, as pointer() reads it.
        if (event.type() == QEvent::TouchCancel && finger_) pointer(Input::cancel, {}, event);
        if (event.type() == QEvent::TouchCancel) finger_.reset();
        for (const QEventPoint& point : event.points()) {
            const QPointF at = point.position();
            if (point.state() == QEventPoint::Pressed && !finger_ && !pressed_) {
                // Set first, so that the press is already told as that of a finger, and taken back
                // if an edge has used it up.
                finger_ = point.id();
                if (!press(at, event)) finger_.reset();
            } else if (point.id() == finger_) {
                if (point.state() == QEventPoint::Updated) pointer(Input::drag, at, event);
                if (point.state() != QEventPoint::Released) continue;
                pointer(Input::release, at, event);
                finger_.reset();
            }
        }
    }
    void hover(std::optional<Point> at) {
        static constexpr Qt::CursorShape kShapes[] = {Qt::ArrowCursor, Qt::PointingHandCursor,
                                                      Qt::IBeamCursor};
        const Qt::Edges edges = at ? edges_at({at->x, at->y}) : Qt::Edges();
        // Over an edge that can be gripped, nothing inside is hovered.
        ui_.hover(edges ? std::nullopt : at);
        // The shapes stand in the order of the values of ui_.cursor(). A value added there needs
        // its shape here, or this reads past the end.
        const Qt::CursorShape shape = edges ? shape_of(edges) : kShapes[int(ui_.cursor())];
        if (cursor().shape() != shape) setCursor(shape);
    }
    void keyPressEvent(QKeyEvent* event) override { keyboard_.press(ui_, *event, now()); }
    void keyReleaseEvent(QKeyEvent* event) override { keyboard_.release(*event); }

    QAccessibleInterface* accessibleRoot() const override {
        // Goes through Qt, which asks the factory of the reader and registers the root that it
        // gets, rather than taking the root from reader_ directly.
        return QAccessible::queryAccessibleInterface(const_cast<Surface*>(this));
    }
    bool eventFilter(QObject* receiver, QEvent* event) override {
        // Returning true keeps the event from the application, so whether to quit is left to the
        // owner.
        if (receiver != qApp || event->type() != QEvent::Quit) return false;
        owner_.on_quit();
        return true;
    }
    bool event(QEvent* event) override {
        switch (event->type()) {
            case QEvent::Close:
                // The window stays as it is; on_close() decides what becomes of it.
                event->ignore();
                owner_.on_close();
                return true;
            case QEvent::InputMethodQuery:
                keyboard_.answer(ui_, static_cast<QInputMethodQueryEvent&>(*event));
                return true;
            case QEvent::InputMethod:
                keyboard_.write(ui_, static_cast<QInputMethodEvent&>(*event));
                return true;
            case QEvent::TouchBegin:
            case QEvent::TouchUpdate:
            case QEvent::TouchEnd:
            case QEvent::TouchCancel:
                touch(static_cast<QTouchEvent&>(*event));
                event->accept();  // or it would come as that of a mouse, too
                return true;
            case QEvent::Leave:
                hover({});
                break;
            case QEvent::PlatformSurface:
                // The backdrop needs the id of the native window, which exists from this event on.
                // winId() would make one if there were none, so handle() is asked first. A
                // backdrop is there, since just adapt() sets is_soft_.
                if (is_soft_ && handle()) owner_.backdrop_->ask(uint32_t(winId()));
                break;
            case QEvent::Expose:
            case QEvent::Hide:
            case QEvent::FocusIn:
            case QEvent::FocusOut:
            case QEvent::WindowStateChange:
                // schedule() does nothing while the window isn't exposed, so this is also what
                // gets the frames going again.
                tell_state(), schedule();
                break;
            default:
                break;
        }
        return QRasterWindow::event(event);
    }

    // The order counts: ui_ is taken from owner_, and reader_ is made with ui_.
    torvale::Window& owner_;
    Ui& ui_ = owner_.ui_;
    Keyboard keyboard_;
    ReaderBridge reader_{*this, ui_};
    QElapsedTimer clock_;
    QTimer timer_;
    bool is_soft_ = false;       // what lies behind
    bool pressed_ = false;       // by the mouse
    std::optional<int> finger_;  // that is followed
    double last_ = -1;           // when a frame was due
};

Window::Window(Ui& ui, const std::string& title, Size size, WindowStart start)
    : ui_(ui), surface_(std::make_unique<Surface>(*this)) {
    // Looks surface_ up at each call, so it still holds after adapt() has put another one in its
    // place.
    ui_.wake = [this] { surface_->schedule(); };
    ui_.copy = [](const std::string& text) {
        QGuiApplication::clipboard()->setText(QString::fromStdString(text));
    };
    ui_.paste = [] { return QGuiApplication::clipboard()->text().toStdString(); };
    surface_->resize(fitting(size));
    surface_->setTitle(QString::fromStdString(title));
    surface_->setFlag(Qt::FramelessWindowHint, !start.has_frame);
    if (!start.has_frame) backdrop_ = std::make_unique<Backdrop>([this] { adapt(); });
    // Before the window is shown, so that the first one on the screen already has the right kind
    // of pixels.
    adapt();
    if (start.is_shown) surface_->show();
    surface_->tell_state();
}

Window::~Window() {
    // The Ui isn't owned here, and its wake would otherwise reach for a surface that's gone. copy
    // and paste refer to nothing of the window.
    ui_.wake = [] {};
}

void Window::let_through(bool wanted) {
    wants_through_ = wanted;
    adapt();
}

// Runs when the wish changes and when the backdrop calls. A window with a frame has no backdrop
// and stays as it is.
void Window::adapt() {
    if (!backdrop_) return;
    const bool is_soft = wants_through_ && backdrop_->is_soft();
    // If neither transparency nor softness differs, the surface is kept, as a replacement is a new
    // window to the desktop.
    if (backdrop_->is_seen() == surface_->requestedFormat().hasAlpha() && is_soft == *lets_through_)
        return;
    // The new surface is complete before the assignment destroys the old one, which it copies
    // from.
    surface_ = std::make_unique<Surface>(*surface_, backdrop_->is_seen(), is_soft);
    lets_through_ = is_soft;
}

void Window::set(const WindowState& wanted) {
    // A copy again: the calls below can change state_ on the way, and each wish is to be compared
    // with how things stood before.
    const WindowState now = *state_;
    if (wanted.place != now.place) surface_->put(wanted.place, wanted.scale);
    if (wanted.on_top != now.on_top) surface_->setFlag(Qt::WindowStaysOnTopHint, wanted.on_top);
    Qt::WindowStates states;
    states.setFlag(Qt::WindowMinimized, wanted.minimized);
    states.setFlag(Qt::WindowMaximized, wanted.maximized);
    states.setFlag(Qt::WindowFullScreen, wanted.full_screen);
    if (states != surface_->windowStates()) surface_->setWindowStates(states);
    if (wanted.shown != now.shown) surface_->setVisible(wanted.shown);
    // Read back rather than taken from the wish, as the desktop may not have followed it.
    surface_->tell_state();
}

void Window::set_least_size(Size size) {
    // Limited as the size is, so the window can't be forced to be larger than the screen.
    surface_->setMinimumSize(fitting(size));
}

void Window::raise(const std::string& token) {
    if (is_wayland() && !surface_->isActive()) {
        // Without the user's word for it, only a window that comes anew is in front.
        if (token.empty()) surface_->hide();
        qputenv("XDG_ACTIVATION_TOKEN", token.c_str());  // where Qt looks for it
    }
    // Just this flag is cleared, so a window that was maximized comes back maximized.
    surface_->setWindowStates(surface_->windowStates() & ~Qt::WindowMinimized);
    surface_->setVisible(true);  // unlike show(), that leaves it as large as it is
    surface_->raise();
    surface_->requestActivate();
    surface_->tell_state();
}

void Window::move() {
    // From here on the desktop has the pointer, and the release may not arrive; mouseMoveEvent()
    // then cancels the press.
    surface_->startSystemMove();
}

void start_windows(int& count, char** arguments) {
    // Never deleted, and made once. Qt keeps the reference to the count, so what the caller passes
    // has to last as long as the application.
    static auto* application = new QGuiApplication(count, arguments);  // outlives what statics hold
    // Windows may be hidden or replaced without ending the program; host_windows() decides when it
    // ends.
    application->setQuitOnLastWindowClosed(false);
}

void set_program_icon(const std::string& entry,
                      const std::function<void(Canvas&, double size)>& draw) {
    QGuiApplication::setDesktopFileName(QString::fromStdString(entry));
    QIcon icon;
    // Drawn anew for each size rather than scaled from one, so draw can suit the details to the
    // size.
    for (const int size : {16, 24, 32, 48, 64, 128, 256}) {
        Picture picture;
        picture.record({double(size), double(size)}, 1,
                       [&](Canvas& canvas) { draw(canvas, size); });
        const QImage image(reinterpret_cast<const uchar*>(picture.pixels().first), size, size,
                           QImage::Format_ARGB32_Premultiplied);
        // The image merely points to the pixels of the picture, which ends with this pass, hence
        // the copy.
        icon.addPixmap(QPixmap::fromImage(image.copy()));
    }
    QGuiApplication::setWindowIcon(icon);
}

void host_windows(Loop& loop) {
    bool ended = false;
    QTimer timer;
    timer.setSingleShot(true);
    timer.setTimerType(Qt::PreciseTimer);
    // One turn of the program's loop: it's run when the loop's descriptor has something to read,
    // when the timer ends and before Qt goes to sleep. It returns when it wants the next turn, or
    // nothing once it has ended.
    const auto turn = [&] {
        if (ended) return;
        const auto next = loop.turn();
        ended = !next;
        if (ended) return QGuiApplication::exit();
        // A time that has passed becomes 0. The hour keeps the wait within what the timer takes; a
        // turn that comes too soon just sets it again.
        const auto wait =
            std::clamp<Clock::duration>(*next - Clock::now(), {}, std::chrono::hours(1));
        // Rounded up, since a timer that ends a little early would cause turns with nothing to do:
        // 1.2 ms becomes 2.
        timer.start(std::chrono::ceil<std::chrono::milliseconds>(wait));
    };
    QSocketNotifier events(loop.descriptor(), QSocketNotifier::Read);
    // The timer is named as the receiver in all three connections, so they end with it. The
    // dispatcher outlives this function, while turn refers to its locals.
    QObject::connect(&events, &QSocketNotifier::activated, &timer, turn);
    QObject::connect(&timer, &QTimer::timeout, &timer, turn);
    // Code that a window has called may have woken a task.
    QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock,
                     &timer, turn);
    // Qt's loop may be left for other reasons, too. It's entered again until the program's own has
    // ended.
    while (!ended)
        QGuiApplication::exec();
}

}  // namespace torvale
