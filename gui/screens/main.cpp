// Draws the screens as pictures into a folder, or tells how fast they are.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <string_view>
#include <vector>

#include "screens/sample.h"
#include "texts/text.h"
#include "toolkit/boxes/roaming.h"
#include "toolkit/view/stage.h"

using namespace torvale;

namespace {

// How long a window takes for its frames while a list of 2,000 nodes opens, scrolls, and learns how
// far they are.
void measure() {
    using Clock = std::chrono::steady_clock;
    // The stage's views point at the sample's app and at the cell, so both are declared before the
    // stage and outlive it.
    Sample sample(2000);
    const Cell<bool> shade = false;
    Stage stage(Shade{&shade, screens_of(sample.app)}, {420, 688});
    stage.wait(1);
    const auto run = [&](const char* name, double seconds, auto each) {
        std::vector<double> times;
        // Left counts frames down to 1 at 60 a second: 0.5 seconds give 30 frames, and the first
        // of them gets 30.
        for (double left = seconds * 60; left > 0; --left) {
            const auto start = Clock::now();
            each(int(left));
            stage.frame(1.0 / 60);
            times.push_back(
                std::chrono::duration<double, std::milli>(Clock::now() - start).count());
        }
        std::ranges::sort(times);
        // Of 300 sorted times these are numbers 150 and 285, counted from 0. There must be at
        // least one frame.
        fmt::print("{}: median {:.1f} ms, 95 of 100 within {:.1f}, slowest {:.1f}\n", name,
                   times[times.size() / 2], times[times.size() * 95 / 100], times.back());
    };
    run("opens", 0.5, [&](int left) {
        // 30 is the first frame of the half second asked for above, so the list opens once, within
        // a measured frame. The two numbers must change together.
        if (left == 30) sample.app.open([&] { return nodes(sample.app); });
    });
    const auto scroll = [&](int) {
        stage.ui.input({.kind = Input::wheel, .at = {200, 400}, .by = 160, .time = stage.ui.now});
    };
    run("scrolls", 5, scroll);
    run("scrolls, with news of four nodes in each frame", 5, [&](int left) {
        scroll(left);
        sample.latency.results.edit([&](auto& all) {
            // Frame 300 writes keys 1200 to 1203 and the last one 4 to 7, so no key is written
            // twice in a run.
            for (int i = 0; i < 4; ++i)
                all[fmt::format("{}", 4 * left + i)] = {Latency::Outcome::Measured,
                                                        std::chrono::milliseconds(left)};
        });
    });
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2 || count > 4)
        return std::fputs("usage: screens FOLDER [TEXT-SIZE [WIDTH]] | --measure\n", stderr), 2;
    // Checked before the folder is made, or a folder of this name would appear.
    if (std::string_view(arguments[1]) == "--measure") return measure(), 0;
    std::filesystem::create_directories(arguments[1]);
    const TextSize text{count > 2 ? std::stod(arguments[2]) : 1};
    for (const auto& [name, arrange, height, usual_width] : scenes())
        for (const bool dark : {false, true})
            for (const Language spoken : {Language::English, Language::Chinese}) {
                // The language is shared by the whole program, so it's set before the sample and
                // the views take their texts from it.
                language = spoken;
                Sample sample;
                const Cell<bool> shade = dark;
                arrange(sample);
                const double width = count > 3 ? std::stod(arguments[3]) : usual_width;
                Stage stage(Shade{&shade, Offer{text, screens_of(sample.app)}}, {width, height});
                stage.wait(1);
                const std::string file =
                    fmt::format("{}/{}{}{}.png", arguments[1], name, dark ? "-dark" : "",
                                spoken == Language::Chinese ? "-chinese" : "");
                // The first picture that can't be saved ends the run with 1; those saved before it
                // stay.
                if (!stage.shown.save(file)) return std::perror(file.c_str()), 1;
            }
}
