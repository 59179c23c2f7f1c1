/*
 * Drives a Ui by hand: time passes only through `frame`, which paints just the damaged part over
 * the picture kept in `shown`. `wait` splits a span into such frames, and gestures are sent as
 * input between them.
 */
#include "toolkit/view/stage.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace torvale {

namespace {

constexpr double kFrame = 1.0 / 60;

void find_cut_texts(Box& box, std::vector<std::string>& found) {
    // A box that hovers is left out with everything inside it.
    if (box.hidden || box.view->hovers) return;
    const Access access = box.view->access(box);
    if (access.is_cut) found.push_back(access.name);
    for (const auto& child : box.children)
        find_cut_texts(*child, found);
}

}  // namespace

Stage::Stage(View root, Size size, double scale) : ui(std::move(root)), size_(size) {
    ui.resize(size, scale);
    frame();
}

Rect Stage::frame(double seconds) {
    const Rect part = ui.frame(ui.now + seconds);
    if (!part.empty()) paint(part);
    return part;
}

void Stage::wait(double seconds) {
    // The tolerance keeps rounding errors from adding one more tiny frame at the end.
    for (const double end = ui.now + seconds; ui.now < end - 1e-6;)
        frame(std::min(kFrame, end - ui.now));
}

void Stage::drag(Point from, Point by, double seconds, bool release) {
    constexpr int kSteps = 10;
    ui.input({Input::press, from});
    // Time passes before each move, so speed can be measured: 0.5 seconds make ten steps of 0.05,
    // about three frames each.
    for (int i = 1; i <= kSteps; ++i) {
        wait(seconds / kSteps);
        ui.input({Input::drag, from + by * (double(i) / kSteps)});
    }
    if (release) ui.input({Input::release, from + by});
}

Box& Stage::find(Role role, std::string_view name) const {
    const AccessNode window = ui.access();
    if (const AccessNode* node = window.find(role, name)) return *node->box.lock();
    throw std::runtime_error(fmt::format("no \"{}\" of that role in:\n{}", name, window.text()));
}

void Stage::tap(Role role, std::string_view name) {
    Box& box = find(role, name);
    const Point at = box.area().moved(box.origin()).center();
    // Something inside the box may be uppermost, but nothing from elsewhere.
    if (!box.holds(ui.uppermost(at)))
        throw std::runtime_error(fmt::format("\"{}\" can't be reached", name));
    ui.input({Input::press, at}), ui.input({Input::release, at});
    frame();
}

bool Stage::is_painted_right() {
    frame();
    // Both pictures show the same moment, as `frame` without seconds doesn't advance time.
    const Picture in_parts = std::exchange(shown, {});
    ui.repaint();
    frame();
    return shown == in_parts;
}

void Stage::paint(Rect part) {
    shown.record(size_, ui.scale, [this](Canvas& canvas) { ui.paint(canvas); }, part);
}

std::vector<std::string> cut_texts(const Ui& ui) {
    std::vector<std::string> found;
    find_cut_texts(*ui.access().box.lock(), found);
    return found;
}

}  // namespace torvale
