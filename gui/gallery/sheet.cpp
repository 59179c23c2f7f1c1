/*
 * Lays out titled groups of specimens in columns with a picture of each, and provides the acts
 * that specimens are put through. draw_sheet first walks the columns, running each specimen on a
 * Stage of its own and collecting closures with their positions; only then is the height known,
 * and the closures are played into one picture. The acts send input to a Stage and let time pass,
 * so the picture shows what things are like after it. film repeats one specimen with a different
 * wait for each frame count.
 */
#include "gallery/sheet.h"

#include <algorithm>
#include <utility>

#include "texts/text.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/roaming.h"

namespace torvale {
namespace {

constexpr double kRoom = 12;  // around each specimen, for its shadow and its ring
constexpr TextStyle kLabel{11, 13};

Picture take(const Specimen& specimen, Look look) {
    // Has to outlive the stage, since Shade is given its address.
    const Cell<bool> dark = look.dark;
    const View on_page = Frame{
        .width = fill,
        .height = fill,
        .left = kRoom,
        .top = kRoom,
        .right = kRoom,
        .bottom = kRoom,
        .align = {},
        .color = Theme().page,
        .child = specimen.view,
    };
    // The room is added on both sides: a specimen of 236 by 94 gets a stage of 260 by 118.
    const Size size{specimen.size.width + 2 * kRoom, specimen.size.height + 2 * kRoom};
    // A global that outlasts this call, so it is set for each picture, before its Stage is made.
    language = look.chinese ? Language::Chinese : Language::English;
    Stage stage(Shade{&dark, on_page}, size, look.scale);
    // Empty for a specimen at rest, and calling an empty function would throw.
    if (specimen.act) specimen.act(stage);
    return stage.shown;
}

}  // namespace

Picture draw_sheet(Look look, double width, const std::vector<std::vector<Section>>& columns) {
    const Theme theme;
    // Drawing is put off because the size of the sheet is known only after the last column.
    std::vector<std::function<void(Canvas&)>> parts;
    const auto write = [&](std::string text, Rect area, TextStyle style) {
        parts.push_back([=](Canvas& canvas) { canvas.text(text, area, style, theme.soft); });
    };
    const double column = width / double(columns.size());
    double left = 24, height = 0;
    for (const auto& sections : columns) {
        double y = 24;
        for (const auto& [title, specimens] : sections) {
            write(title, {left, y, column, 18}, type::footnote.strong());
            y += 30;
            double x = left, lowest = 0;
            for (const Specimen& specimen : specimens) {
                const Size size = specimen.size;
                // Starts a new line when the specimen would pass the margin of 24. In a column of
                // 1880 from 24 the limit is 1880: specimens 880 wide end at 904 and 1808, and a
                // third would begin at 1832, so it wraps. The exchange adds the height of the
                // finished line and starts the next from 0.
                if (x + size.width > left + column - 24)
                    x = left, y += std::exchange(lowest, 0) + 32;
                // The picture includes its room, so it is moved up and left by as much to put the
                // specimen itself at (x, y). Neighbouring pictures then just touch.
                const Point at{x - kRoom, y - kRoom};
                parts.push_back([at, picture = take(specimen, look)](Canvas& canvas) {
                    canvas.picture(picture, at);
                });
                write(specimen.label, {x, y + size.height + 6, size.width + 8, 13}, kLabel);
                x += size.width + 2 * kRoom, lowest = std::max(lowest, size.height);
            }
            y += lowest + 44;
        }
        left += column, height = std::max(height, y);
    }
    Picture picture;
    picture.record({width, height}, look.scale, [&](Canvas& canvas) {
        canvas.dark = look.dark;
        canvas.fill({0, 0, width, height}, theme.page);
        for (const auto& part : parts)
            part(canvas);
    });
    return picture;
}

void hover(Stage& stage) {
    stage.ui.hover(Point{kRoom + 20, kRoom + 16});
    stage.wait(1);
}

void press(Stage& stage) {
    stage.ui.input({Input::press, {kRoom + 20, kRoom + 16}});
    stage.wait(1);
}

View alone(Switch it) {
    // The tap handler of the switch goes to the Press around it, as there is no row to take the
    // tap.
    return Press{.name = "Switch",
                 .on_tap = it.on_tap,
                 .look = PressLook::none,
                 .radius = 16,
                 .ring_outside = true,
                 .child = it};
}

void focus(Stage& stage) {
    stage.ui.input({.kind = Input::key, .text = "Tab"});
    stage.wait(1);
}

Act tap(std::string name, double seconds) {
    return [=](Stage& stage) {
        stage.ui.tap(name);
        stage.wait(seconds);
    };
}

std::vector<Specimen> film(const std::function<Specimen()>& make, std::vector<int> frames) {
    std::vector<Specimen> film;
    for (const int frame : frames) {
        // Made anew for each frame count, so that no state is carried from one picture to the
        // next.
        film.push_back(make());
        // Division of whole numbers rounds down: frame 3 gives 50 ms, frame 10 gives 166 ms.
        film.back().label = fmt::format("{} ms", frame * 1000 / 60);
        // Wraps the specimen's own act, which is called unchecked, so `make` must supply one.
        film.back().act = [act = film.back().act, frame](Stage& stage) {
            act(stage);
            stage.wait(frame / 60.0);
        };
    }
    return film;
}

}  // namespace torvale
