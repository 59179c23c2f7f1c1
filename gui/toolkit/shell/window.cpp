#include "toolkit/shell/window.h"

#include <QAbstractEventDispatcher>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QRasterWindow>
#include <QSocketNotifier>
#include <QTimer>
#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

namespace torvale {

class Window::Surface final : public QRasterWindow {
  public:
    Surface(torvale::Window& owner, Ui& ui) : owner_(owner), ui_(ui) {
        clock_.start();
        timer_.setSingleShot(true);
        timer_.setTimerType(Qt::PreciseTimer);
        connect(&timer_, &QTimer::timeout, this, [this] { frame(); });
        ui_.wake = [this] { schedule(); };
    }
    ~Surface() override {
        ui_.wake = [] {};
    }

  private:
    double now() const { return double(clock_.nsecsElapsed()) / 1e9; }
    void schedule() {  // nothing runs while nothing moves
        double wait = std::max(ui_.due(), last_ + 1.0 / 60) - now();
        if (std::isfinite(wait)) timer_.start(std::max(0, int(std::ceil(wait * 1000))));
    }
    void frame() {
        last_ = now();
        Rect part = ui_.frame(last_);
        if (part.empty())
            schedule();
        else
            update(QRectF(part.x, part.y, part.width, part.height).toAlignedRect());
    }
    void paintEvent(QPaintEvent* event) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setClipRegion(event->region());
        QRectF part = event->region().boundingRect();
        Rect damage{part.x(), part.y(), part.width(), part.height()};
        Canvas canvas(painter, devicePixelRatio(), damage);
        ui_.paint(canvas);
        painter.end();
        std::exchange(owner_.on_first_frame, [] {})();
        schedule();
    }
    void resizeEvent(QResizeEvent*) override {
        ui_.resize({double(width()), double(height())}, devicePixelRatio());
        frame();
    }
    void pointer(Input::Kind kind, const QSinglePointEvent& event, double by = 0) {
        ui_.input({kind, {event.position().x(), event.position().y()}, by, {}, now()});
    }
    void mousePressEvent(QMouseEvent* event) override {
        if (event->button() == Qt::LeftButton) pointer(Input::press, *event);
    }
    void mouseMoveEvent(QMouseEvent* event) override { pointer(Input::drag, *event); }
    void mouseReleaseEvent(QMouseEvent* event) override {
        if (event->button() == Qt::LeftButton) pointer(Input::release, *event);
    }
    void wheelEvent(QWheelEvent* event) override {
        double fine = event->pixelDelta().y(), notches = event->angleDelta().y() / 120.0;
        pointer(Input::wheel, *event, fine ? -fine : -96 * notches);
    }
    void keyPressEvent(QKeyEvent* event) override {
        static const std::map<int, std::string_view> names{
            {Qt::Key_Tab, "Tab"},      {Qt::Key_Backtab, "Backtab"}, {Qt::Key_Return, "Enter"},
            {Qt::Key_Enter, "Enter"},  {Qt::Key_Space, "Space"},     {Qt::Key_PageDown, "PageDown"},
            {Qt::Key_PageUp, "PageUp"}};
        if (auto it = names.find(event->key()); it != names.end())
            ui_.input({.kind = Input::key, .text = it->second});
    }

    bool event(QEvent* event) override {
        if (event->type() != QEvent::Close) return QRasterWindow::event(event);
        event->ignore();
        owner_.on_close();
        return true;
    }

    torvale::Window& owner_;
    Ui& ui_;
    QElapsedTimer clock_;
    QTimer timer_;
    double last_ = -1;
};

Window::Window(Ui& ui, const std::string& title, Size size)
    : surface_(std::make_unique<Surface>(*this, ui)) {
    surface_->resize(int(size.width), int(size.height));
    surface_->setTitle(QString::fromStdString(title));
    surface_->show();
}

Window::~Window() = default;

void start_windows(int& count, char** arguments) {
    static auto* application = new QGuiApplication(count, arguments);  // outlives what statics hold
    application->setQuitOnLastWindowClosed(false);
}

void host_windows(Loop& loop) {
    bool ended = false;
    QTimer timer;
    timer.setSingleShot(true);
    timer.setTimerType(Qt::PreciseTimer);
    const auto turn = [&] {
        if (ended) return;
        const auto next = loop.turn();
        ended = !next;
        if (ended) return QGuiApplication::exit();
        const auto wait =
            std::clamp<Clock::duration>(*next - Clock::now(), {}, std::chrono::hours(1));
        timer.start(std::chrono::ceil<std::chrono::milliseconds>(wait));
    };
    QSocketNotifier events(loop.descriptor(), QSocketNotifier::Read);
    QObject::connect(&events, &QSocketNotifier::activated, &timer, turn);
    QObject::connect(&timer, &QTimer::timeout, &timer, turn);
    // Code that a window has called may have woken a task.
    QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock,
                     &timer, turn);
    while (!ended)
        QGuiApplication::exec();
}

}  // namespace torvale
