#include <QElapsedTimer>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QRasterWindow>
#include <QTimer>

#include "toolkit/shell/window.h"

namespace torvale {
namespace {

class Window final : public QRasterWindow {
  public:
    Window(Ui& ui, std::function<void()> on_first_frame)
        : ui_(ui), on_first_frame_(std::move(on_first_frame)) {
        clock_.start();
        timer_.setSingleShot(true);
        timer_.setTimerType(Qt::PreciseTimer);
        connect(&timer_, &QTimer::timeout, this, [this] { frame(); });
        ui_.wake = [this] { schedule(); };
    }
    ~Window() override {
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
        if (on_first_frame_) std::exchange(on_first_frame_, nullptr)();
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

    Ui& ui_;
    std::function<void()> on_first_frame_;
    QElapsedTimer clock_;
    QTimer timer_;
    double last_ = -1;
};

}  // namespace

void start(int& count, char** arguments) {
    static auto* app = new QGuiApplication(count, arguments);  // outlives what statics hold
    (void)app;
}

int show(Ui& ui, Size size, std::function<void()> on_first_frame) {
    Window window(ui, std::move(on_first_frame));
    window.resize(int(size.width), int(size.height));
    window.setTitle("Quillmont");
    window.show();
    return QGuiApplication::exec();
}

}  // namespace torvale
