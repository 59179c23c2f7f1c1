/*
 * Gets the helper service running when it isn't. install_helper asks the client first, and runs
 * the installer through pkexec only if the service is not ready; output and exit code then decide
 * the outcome. An exit code of 0 is not yet success: wait_for_helper keeps asking until the
 * service is ready or the time is up.
 */
#include "helper/install.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <string_view>
#include <utility>

#include "async/race.h"
#include "base/text.h"
#include "log/log.h"
#include "platform/child_process.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr int kInsecureFolder = 78;                 // the installer's exit code for it
constexpr int kDismissed = 126, kNotAllowed = 127;  // those of pkexec, which then doesn't start it

struct Installation {
    std::optional<int> code;  // absent: the installer was killed, or never started
    std::string said;
};

// What pkexec says when it reaches nobody who could agree.
bool is_about_asking(std::string_view error) {
    return error.find("No authentication agent found") != error.npos ||
           error.find("Error getting authority") != error.npos;
}

Task<Result<Installation>> run_installer(std::string pkexec, std::string helper) {
    // Without its own agent, which would ask in a terminal that maybe nobody sees.
    const auto installer = ChildProcess::start(pkexec,
                                               {"--disable-internal-agent", std::move(helper),
                                                "install", "--owner-pid", std::to_string(getpid())},
                                               "");
    if (!installer) {
        log_warning("helper installation failed: {}", installer.error().text());
        co_return fail(installer.error());
    }
    std::string said;
    // `said` grows while this waits, so both it and the exit code are used only after the
    // installer has been heard out.
    const std::string end =
        co_await (*installer)->heard_out([&said](std::string_view text) { said += text; });
    log_info("helper installation ended with {}", end);
    if (!said.empty()) log_warning("helper installation: {}", trim(said));
    co_return Installation{(*installer)->exit_code(), std::move(said)};
}

// What the installer names last is what everything else came from.
std::string last_line(std::string_view said) {
    // Trimmed first, or a newline at the end would lead to an empty last line. "Caused by:\n    No
    // space\n" gives "No space"; text without a newline is returned whole, and empty text stays
    // empty.
    said = trim(said);
    const size_t end = said.rfind('\n');
    return std::string(trim(end == said.npos ? said : said.substr(end)));
}

}  // namespace

Task<HelperOutcome> install_helper(HelperClient* client, std::string pkexec) {
    switch (co_await client->readiness()) {
        case HelperReadiness::Ready:
            log_info("helper service is ready");
            co_return HelperOutcome{HelperState::Ready};
        // Ends before pkexec is run, so the user sees no question.
        case HelperReadiness::ManifestMissing:
            log_warning("Helper service unavailable, falling back to direct Core");
            co_return HelperOutcome{HelperState::NeedsReinstall};
        case HelperReadiness::NotReady:
            break;
    }
    log_warning("helper service is unavailable, requesting elevated installation");
    const std::string helper = client->places().own_folder + "/" + ipc::kHelperProgram;
    const auto run = co_await run_installer(std::move(pkexec), helper);
    // The text is judged before the code, because pkexec also exits with 127 when it finds nobody
    // to ask, and that would pass for a refusal below.
    if (!run || is_about_asking(run->said)) co_return HelperOutcome{HelperState::NobodyAsks};
    if (run->code == kInsecureFolder) {
        log_error("helper service rejected insecure installation directory permissions");
        co_return HelperOutcome{HelperState::InsecureFolder};
    }
    // An absent code differs from 0 as well, so a killed installer ends as Failed, with the last
    // line it wrote.
    if (run->code != 0) {
        log_error("elevated helper installation failed");
        const bool is_refused = run->code == kDismissed || run->code == kNotAllowed;
        if (is_refused) co_return HelperOutcome{HelperState::Refused};
        co_return HelperOutcome{HelperState::Failed, last_line(run->said)};
    }
    if (co_await wait_for_helper(client)) {
        log_info("helper service installation completed");
        co_return HelperOutcome{HelperState::Installed};
    }
    log_error("helper service did not become ready after installation");
    co_return HelperOutcome{HelperState::Failed, "it doesn't answer"};
}

Task<bool> wait_for_helper(HelperClient* client, Clock::duration limit) {
    const auto deadline = Clock::now() + limit;
    // The time left is worked out anew for each round and given to the client. A limit of 0 or
    // less returns false without asking.
    for (auto left = limit; left > 0s; left = deadline - Clock::now()) {
        if (co_await client->readiness(left, false) == HelperReadiness::Ready) co_return true;
        // Sleeps a second, or less near the end: with 0.3 s left it sleeps 0.3 s and the loop
        // stops. The lower bound covers a deadline that passed during the question.
        co_await sleep(std::clamp<Clock::duration>(deadline - Clock::now(), 0s, 1s));
    }
    co_return false;
}

}  // namespace torvale
