// A small window with a bit of everything, for tests and measures on a real display. With
// `--scroll` it moves its long list for three seconds and tells how long frames take.
#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "async/runtime.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/scroll.h"
#include "toolkit/edit/field.h"
#include "toolkit/shell/window.h"

using namespace torvale;

namespace {

struct Guests {
    Cell<std::string> name;
    Cell<std::vector<std::string>> all;

    // The name is copied into the list before the cell is cleared; the other way round, an empty
    // name would be put in front.
    void add() {
        all.edit([&](auto& names) { names.insert(names.begin(), *name); });
        name = "";
    }
};

// The key ties a row's box to its name, not its position, so it stays when another guest is put in
// front.
struct GuestRow {
    std::string key;
    View build() const {
        return Frame{.width = fill,
                     .height = 60,
                     .left = 16,
                     .right = 16,
                     .align = {0, 0.5},
                     .color = theme().card,
                     .child = Row{.gap = 12,
                                  .children = {Emoji{"🇩🇪"}, Text{key}, wide(Gap{0}),
                                               Text{"42 ms", type::footnote, theme().soft}}}};
    }
};

// The handlers and the list's lambda run long after this has returned. They capture nothing but
// guests, a reference to what the caller owns, so that must outlive the views.
View show(Guests& guests) {
    const View field = Frame{
        .width = fill,
        .left = 12,
        .top = 8,
        .right = 12,
        .bottom = 8,
        .color = theme().card,
        .radius = 8,
        .child = Field{.text = &guests.name, .hint = "Name", .on_enter = [&] { guests.add(); }}};
    const View add = Press{
        .name = "Add",
        .on_tap = [&] { guests.add(); },
        .child = Frame{.width = 60, .height = 38, .child = Text{"Add"}},
    };
    // A lambda and not a finished Scroll: the names are read each time the list is built, not once
    // when show() runs.
    const View list = [&] {
        std::vector<View> rows;
        for (const std::string& name : *guests.all)
            rows.push_back(GuestRow{name});
        return Scroll{.top = 8, .children = rows};
    };
    return Frame{
        .width = fill,
        .height = fill,
        .color = theme().page,
        .child = Column{.children = {Frame{.width = fill,
                                           .left = 20,
                                           .top = 20,
                                           .right = 20,
                                           .child = Row{.gap = 8, .children = {field, add}}},
                                     list}}};
}

Task<void> scroll(Ui* ui) {
    std::vector<double> frames;
    const double start = ui->now;
    // last is when the previous frame was counted; it begins at start, so the first entry is
    // measured from there.
    for (double last = start; ui->now < start + 3;) {
        ui->input({.kind = Input::wheel, .at = {200, 400}, .by = 40, .time = ui->now});
        // Suspends so that the loop can draw; turns are meant to be shorter than a frame, so
        // several may see the same time.
        co_await sleep(std::chrono::milliseconds(2));
        // Counts a frame only when the time has moved. From 10.000 to 10.016 it stores 0.016, and
        // the exchange makes 10.016 the next starting point.
        if (ui->now > last) frames.push_back(ui->now - std::exchange(last, ui->now));
    }
    std::ranges::sort(frames);
    // Needs the sorted order: of 200 frames, ms(0.95) takes index 190. A part of 1 would be past
    // the end.
    const auto ms = [&](double part) {
        return 1000 * frames[size_t(part * double(frames.size()))];
    };
    fmt::print("frames: {:.0f} a second, 95 of 100 within {:.1f} ms\n",
               double(frames.size()) / (ui->now - start), ms(0.95));
    std::fflush(stdout);
}

// Guests is declared before the Ui, so it is destroyed after it; the views hold pointers into it.
Task<int> run(bool scrolls) {
    Guests guests;
    guests.all.edit([](auto& names) {
        for (int i = 1; i <= 2000; ++i)
            names.push_back(fmt::format("Guest {}", i));
    });
    Ui ui(show(guests));
    Window window(ui, "Trial", {420, 720});
    Gate shown, closed;
    window.on_first_frame = [&] { shown.open(); };
    window.on_close = [&] { closed.open(); };
    co_await shown;
    std::puts("shown");
    // Flushed at once, as a pipe would otherwise keep the line back while the window stays open.
    std::fflush(stdout);
    if (scrolls) co_await scroll(&ui);
    co_await closed;
    co_return 0;
}

}  // namespace

int main(int count, char** arguments) {
    start_windows(count, arguments);
    Runtime runtime;
    return runtime.run(run(count > 1 && std::string_view(arguments[1]) == "--scroll"),
                       host_windows);
}
