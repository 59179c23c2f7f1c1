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
        double height = 688, width = 420;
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
        {"licenses", page(licenses)},
        {"home-offline",
         [](Sample& sample) {
             const auto why = std::make_shared<const Error>(ErrorKind::NotConnected,
                                                            std::make_shared<NoAnswer>());
             sample.account_state = {.phase = AccountPhase::Failed, .problem = why};
             sample.app.refreshed = TrafficMeter::Refresh::Throttled;
         },
         860},
        {"settings-device-limit",
         [](Sample& sample) {
             sample.app.tab = 1;
             sample.account_state = {.phase = AccountPhase::Ready, .email = "", .device_limit = 3};
         },
         930},
        {"wide-home", phase(ConnectionPhase::Connected), 688, 960},
        {"wide-settings", [](Sample& sample) { sample.app.tab = 1; }, 688, 960},
        {"wide-nodes", page(nodes), 688, 960},
        {"wide-collapsed", phase(ConnectionPhase::Disconnected), 688, 720},
    };
    for (const auto& [name, act, height, width] : screens)
        for (const bool dark : {false, true})
            for (const Language spoken : {Language::English, Language::Chinese}) {
                language = spoken;
                Sample sample;
                const Cell<bool> shade = dark;
                act(sample);
                Stage stage(Shade{&shade, screens_of(sample.app)}, {width, height});
                stage.wait(1);
                const std::string file =
                    fmt::format("{}/{}{}{}.png", arguments[1], name, dark ? "-dark" : "",
                                spoken == Language::Chinese ? "-chinese" : "");
                if (!stage.shown.save(file)) return std::perror(file.c_str()), 1;
            }
}
