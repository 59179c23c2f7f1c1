// Draws the screens as pictures into a folder: screens FOLDER
#include <fmt/format.h>

#include <cstdio>
#include <functional>

#include "screens/sample.h"
#include "texts/text.h"
#include "toolkit/boxes/roaming.h"
#include "toolkit/view/stage.h"

using namespace torvale;

int main(int count, char** arguments) {
    if (count != 2) return std::fputs("usage: screens FOLDER\n", stderr), 2;
    const auto phase = [](ConnectionPhase phase) {
        return [phase](Sample& sample) { sample.connection = {phase, "2"}; };
    };
    const auto page = [](View (*page)(App&)) {
        return [page](Sample& sample) {
            sample.app.open([page, &sample] { return page(sample.app); });
        };
    };
    const struct {
        const char* name;
        std::function<void(Sample&)> act;
        double height = 688;
    } screens[] = {
        {"home-disconnected", phase(ConnectionPhase::Disconnected)},
        {"home-connecting", phase(ConnectionPhase::Connecting)},
        {"home-connected", phase(ConnectionPhase::Connected)},
        {"home-failure",
         [](Sample& sample) {
             const ConnectFailure failure{FailureKind::Unusable, UnusableReason::FreeQuota};
             sample.left = Allowance{.free_resets_at = "2026-12-24T08:00:00Z"};
             sample.connection = {ConnectionPhase::Failed, "0", failure};
         },
         779},
        {"home-notice",
         [](Sample& sample) {
             sample.left = Allowance{.vip_debt = 12'582'912};
             sample.notice = TrafficNotice::Debt;
         },
         860},
        {"home-without-account", [](Sample& sample) { sample.account.bootstrap = nullptr; }},
        {"nodes", page(nodes)},
        {"settings", [](Sample& sample) { sample.app.tab = 1; }, 741},
        {"about",
         [&](Sample& sample) {
             sample.new_version = "1.5.0";
             page(about)(sample);
         }},
    };
    for (const auto& [name, act, height] : screens)
        for (const bool dark : {false, true})
            for (const Language spoken : {Language::English, Language::Chinese}) {
                language = spoken;
                Sample sample;
                const Cell<bool> shade = dark;
                act(sample);
                Stage stage(Shade{&shade, screens_of(sample.app)}, {420, height});
                stage.wait(1);
                const std::string file =
                    fmt::format("{}/{}{}{}.png", arguments[1], name, dark ? "-dark" : "",
                                spoken == Language::Chinese ? "-chinese" : "");
                if (!stage.shown.save(file)) return std::perror(file.c_str()), 1;
            }
}
