/*
 * Builds the notices about the user's account from its current state. Each function returns an
 * empty gap when it has nothing to say, so callers can place it without a condition. The buttons
 * call back into `app`, either to retry or to open a page of the account's site.
 */
#include "screens/account_notices.h"

#include "account/explain.h"
#include "kit/controls/button.h"
#include "kit/glyphs/glyphs.h"
#include "screens/notice.h"
#include "texts/account.h"
#include "texts/texts.h"

namespace torvale {

View account_problem(App& app) {
    const AccountState now = app.account_state();
    if (now.phase != AccountPhase::Failed || !now.problem) return Gap{0};
    // Points into `now`, which is why the state is held in a local. Null means that the failure
    // was of another kind, which `explain_account` puts into words.
    const auto* silence = now.problem->find<NoAnswer>();
    const bool is_untrusted = silence && silence->was_untrusted;
    return Notice{.glyph = silence ? glyphs::no_connection : glyphs::warning,
                  .title = silence ? texts::no_service() : explain_account(*now.problem),
                  .text = is_untrusted ? texts::not_trusted() : texts::rest_works(),
                  .actions = {TextButton{texts::retry(), app.retry_account}},
                  .is_error = true};
}

View device_limit(App& app) {
    const auto limit = app.account_state().device_limit;
    if (!limit) return Gap{0};
    const auto open_devices = [&app] { app.open_web("/app/devices"); };
    return Notice{.glyph = glyphs::warning,
                  .title = texts::too_many_devices(),
                  .text = *limit > 0 ? texts::device_limit(*limit) : texts::some_device_limit(),
                  .actions = {TextButton{texts::open_website(), open_devices},
                              TextButton{texts::retry(), app.retry_account}},
                  .is_error = true};
}

View data_offer(App& app) {
    if (!app.sells_data()) return Gap{0};
    const auto buy = [&app] { app.open_web("/app/buy"); };
    // Its text is 4 below what is above it, and clear of the dock in a window of the first size.
    return Frame{.width = fill, .top = -6, .child = TextButton{texts::buy_data(), buy}};
}

}  // namespace torvale
