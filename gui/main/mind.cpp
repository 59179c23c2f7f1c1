#include "main/mind.h"

#include <array>
#include <chrono>
#include <cstdlib>
#include <utility>

#include "account/explain.h"
#include "async/race.h"
#include "async/runtime.h"
#include "base/base64.h"
#include "base/random.h"
#include "base/version.h"
#include "connect/network_watch.h"
#include "connect/rights.h"
#include "desktop/browser.h"
#include "desktop/keyring.h"
#include "ipc/proxies.h"
#include "kit/floating/dialog.h"
#include "link/direct_launcher.h"
#include "link/helper_launcher.h"
#include "log/log.h"
#include "platform/machine.h"
#include "routing/explain.h"
#include "screens/explain.h"
#include "screens/notice.h"
#include "settings/service.h"
#include "texts/account.h"
#include "texts/texts.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/text.h"
#include "web/url.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kLeastRefresh = 600ms;  // so that the user sees that something happens
constexpr auto kNewsTime = 4s;
constexpr auto kNetworkSettles = 1min;  // after it has come back
constexpr auto kSaveLimit = 2s;         // as the program exits
constexpr auto kSoon = 1s;              // for a keyring that asks nobody

Task<> set_soon(Cell<bool>* flag) {
    co_await sleep(kSoon);
    *flag = true;
}

// Seals what the program remembers of accounts. It is made at the first use.
Task<Result<std::string>> account_key(std::shared_ptr<Bus> bus, Cell<bool>* asks_user) {
    constexpr const char* kName = "quillmont account";
    if (!bus) co_return fail(ErrorKind::NotFound, "there is no message bus");
    TaskSlot telling;
    telling.start(set_soon(asks_user));
    Keyring keyring(bus);
    if (auto known = CO_TRY(co_await keyring.read(kName))) co_return *std::move(known);
    std::array<uint8_t, SealingKey::kSize> bytes;
    fill_random(bytes);
    std::string key = to_base64(bytes);
    CO_TRY(co_await keyring.write(kName, key));
    co_return key;
}

std::vector<std::string> hosts_of(const std::vector<std::string>& addresses) {
    std::vector<std::string> hosts;
    for (const std::string& address : addresses)
        if (const auto url = Url::parse(address)) hosts.push_back(url->host);
    return hosts;
}

}  // namespace

Mind::Mind(Parts parts)
    : parts_(std::move(parts)),
      helper_(std::make_shared<HelperClient>(HelperPlaces{.own_folder = parts_.folder})),
      core_(std::make_shared<Core>(
          parts_.scope,
          std::make_shared<HelperLauncher>(
              parts_.scope, helper_,
              std::make_shared<DirectLauncher>(parts_.scope, parts_.folder + "/QuillmontCore")))),
      account_(Service(addresses_.apis, parts_.preferences.get(), fetch),
               VaultFile(parts_.home, [this] { return account_key(parts_.bus, &keyring_asks_); }),
               computer_name()),
      site_(&account_, addresses_, [this](const std::string& url) { open_browser(url); }),
      tunnel_({.core = core_,
               .home = parts_.home,
               .preferences = parts_.preferences.get(),
               .test_url = addresses_.apis.front() + std::string(kEndpointsPath),
               .ask_for_rights = rights_by_helper(
                   helper_, [this](std::string text) { question_ = std::move(text); }),
               .tell_loss =
                   [this] {
                       if (parts_.is_in_use())
                           app_.banners.show(texts::core_lost(), BannerLevel::error);
                   }}),
      connection_(&known_, &tunnel_, parts_.preferences.get()),
      meter_(&known_, &connection_, &tunnel_, parts_.preferences.get()),
      latency_([this](std::string address) { return ping(std::move(address)); }),
      routing_({.home = parts_.home,
                .in_force = &known_.routing,
                .reapply = [this] { return connection_.reapply(); },
                .ask_for_presets =
                    [this] { return account_.ask("GET", "/api/v1/client/routing-profiles"); },
                .apis = addresses_.apis,
                .download = {resolve_host, fetch}}),
      update_(std::string(kVersion), parts_.preferences.get(),
              [this] { return account_.site_config(); }),
      app_{connection_.state, known_, parts_.preferences->current, latency_},
      routing_pages_({.choice = &routing_,
                      .floats = &app_.floats,
                      .banners = &app_.banners,
                      .scope = parts_.scope,
                      .open = [this](View page) { return app_.open(std::move(page)); },
                      .back = [this] { app_.back(); },
                      .close = [this](size_t page) { app_.close(page); }}),
      sign_in_({.account = &account_,
                .site = &site_,
                .floats = &app_.floats,
                .scope = parts_.scope,
                .api = addresses_.apis.front(),
                .open_browser = [this](const std::string& url) { return open_browser(url); },
                .is_trial = std::getenv("QUILLMONT_TRIAL_SCRIPT") != nullptr}),
      follows_account_([this] { return *account_.state; },
                       [this](const AccountState& now) { account_changed(now); }),
      follows_update_([this] { return *update_.level == UpdateLevel::Required; },
                      [this](bool is_needed) { known_.needs_update = is_needed; }),
      follows_network_([this] { return *connection_.is_online; },
                       [this](bool is_online) {
                           if (is_online) catching_up_.start(catch_up());
                       }) {
    known_.reload = [this] { return reload(); };
    known_.direct_hosts = hosts_of(addresses_.apis);
    known_.authority = addresses_.authority;

    app_.version = kVersion;
    app_.account_state = [this] { return *account_.state; };
    app_.sells_data = [this] { return *site_.sells; };
    app_.email = [this] { return account_.state->email; };
    app_.licenses_folder = parts_.folder + "/licenses";
    app_.left = [this] { return meter_.left(); };
    app_.notice = [this] { return meter_.notice(); };
    app_.routing = [this] {
        const auto chosen = routing_.state->find(routing_.state->selected);
        return chosen ? name_of(*chosen) : "";
    };
    app_.question = [this] { return *question_; };
    app_.new_version = [this] {
        return *update_.level == UpdateLevel::None ? "" : update_.release->latest;
    };
    app_.is_refreshing_data = [this] { return *is_refreshing_ || *meter_.is_refreshing; };
    app_.toggle = [this] { connection_.toggle(); };
    app_.choose = [this](std::string node) { connection_.choose(std::move(node)); };
    app_.refresh_data = [this] { refreshing_.start(refresh_data()); };
    app_.dismiss_notice = [this] { meter_.dismiss_notice(); };
    app_.refresh_nodes = [this] { refreshing_nodes_.start(refresh_nodes()); };
    app_.measure_missing = [this] { latency_.test_missing(*known_.nodes()); };
    app_.open_routing = [this] {
        routing_pages_.refresh_if_old();
        app_.open([this] { return routing_pages_.list(); });
    };
    app_.check_for_updates = [this] { checking_.start(check_for_updates()); };
    app_.download_update = [this] { download_update(); };
    app_.open_web = [this](std::string page) {
        meter_.page_opened();
        parts_.scope.spawn_until_cancelled(site_.open_own_page(std::move(page)));
    };
    app_.log_out = [this] { leaving_.start(log_out()); };
    app_.retry_account = [this] {
        parts_.scope.spawn_until_cancelled(account_.prepare());
        catching_up_.start(catch_up());
    };

    parts_.scope.spawn_until_cancelled(parts_.preferences->keep_saved());
    parts_.scope.spawn_until_cancelled(start());
    parts_.scope.spawn_until_cancelled(start_core());
    parts_.scope.spawn_until_cancelled(follow_network(&connection_, &tunnel_, core_));
}

Task<> Mind::start() {
    co_await routing_.load();
    connection_.resume();
    co_await account_.start();
    if (!is_signed_in()) parts_.show_window();
    catching_up_.start(catch_up());
}

// Asks the service for what it couldn't be asked before. A network that has just come may need a
// moment to be of use.
Task<> Mind::catch_up() {
    for (Clock::duration pause = 1s; pause < kNetworkSettles; pause *= 2) {
        co_await site_.load();
        const auto lacks_account = [this] {
            const auto problem = account_.state->problem;
            return problem && may_pass(*problem);
        };
        if (site_.is_known() && lacks_account()) co_await account_.prepare();
        if (site_.is_known() && !lacks_account()) co_return;
        co_await sleep(pause);
    }
}

// Before it is needed, so that connecting takes less time.
Task<> Mind::start_core() {
    const auto started = co_await tunnel_.get_ready();
    if (started) co_return;
    log_warning("the core didn't start: {}", started.error().text());
    app_.banners.show(explain_core(started.error()), BannerLevel::error, {},
                      [this] { return !*tunnel_.is_ready; });
}

Task<> Mind::close() {
    (void)co_await race(parts_.preferences->save(), sleep(kSaveLimit));  // a disk may hang
    (void)co_await race(account_.close(), sleep(2 * kSaveLimit));
    co_await disconnect();  // a core that has to be killed can't tidy up after itself
    (void)co_await core_->close();
}

void Mind::account_changed(const AccountState& now) {
    known_.bootstrap = now.bootstrap;
    known_.credential = now.credential;
    const bool had_user = known_.user->has_value();
    known_.user = now.user ? std::optional(std::to_string(*now.user)) : std::nullopt;
    if (now.user || !had_user) return;
    // What was open is of no use to somebody who isn't signed in.
    app_.opened.edit([](auto& pages) { pages.clear(); });
    app_.tab = 0;
    app_.floats.close_all();
}

Task<Result<>> Mind::reload() {
    co_await account_.prepare();
    const AccountState& now = *account_.state;
    if (now.phase == AccountPhase::SignedOut) co_return fail(ErrorKind::Other, "signed out");
    if (now.phase == AccountPhase::Failed)
        co_return fail(ErrorKind::Other, now.problem ? now.problem->text() : "refresh failed");
    co_return Result<>();
}

Task<Result<int>> Mind::ping(std::string address) {
    CO_TRY(co_await tunnel_.get_ready());
    const auto answer = CO_TRY(
        co_await core_->call<ipc::NodePing>({.host = address, .count = 3, .timeout = 1000}, 20s));
    co_return answer.delay;
}

Task<> Mind::refresh_data() {
    const auto start = Clock::now();
    is_refreshing_ = true;
    const auto outcome = co_await meter_.refresh(/*by_user=*/true);
    co_await sleep(kLeastRefresh - (Clock::now() - start));
    is_refreshing_ = false;
    app_.refreshed = outcome;
    co_await sleep(kNewsTime);
    app_.refreshed = std::nullopt;
}

Task<> Mind::refresh_nodes() {
    app_.is_refreshing_nodes = true;
    co_await account_.prepare();
    app_.is_refreshing_nodes = false;
    latency_.test(*known_.nodes());
}

Task<> Mind::check_for_updates() {
    app_.update_check = UpdateCheck::Running;
    if (!co_await update_.check_now()) {
        app_.update_check = UpdateCheck::Failed;
        co_return;
    }
    const bool is_newest = *update_.level == UpdateLevel::None;
    app_.update_check = is_newest ? UpdateCheck::UpToDate : UpdateCheck::None;
    offer_update(/*for_user=*/true);
}

void Mind::offer_update(bool for_user) {
    if (app_.floats.has(update_offer_)) return;
    const UpdateLevel level = update_.prompt(for_user);
    if (level == UpdateLevel::None) return;
    const bool is_required = level == UpdateLevel::Required;
    Dialog dialog{.title = texts::update_available(update_.release->latest),
                  .text = is_required ? texts::update_required() : "",
                  .can_dismiss = !is_required};
    if (!is_required) dialog.actions.push_back({texts::later(), [this] { update_.later(); }});
    dialog.actions.push_back({texts::download(), [this] {
                                  update_.answer_prompt();
                                  download_update();
                              }});
    update_offer_ = app_.floats.show(std::move(dialog));
}

void Mind::download_update() {
    const std::string& url = update_.release->download_url;
    if (is_trusted_download(url))
        open_browser(url);
    else
        site_.open_page("download");
}

bool Mind::open_browser(const std::string& url) {
    return open_in_browser(parts_.scope, url,
                           [this] { app_.banners.show(texts::no_browser(), BannerLevel::error); });
}

Task<> Mind::disconnect() {
    connection_.disconnect();
    Gate is_down;
    const Watch watch([this] { return connection_.state->phase == ConnectionPhase::Disconnected; },
                      [&](bool now) {
                          if (now) is_down.open();
                      });
    if (connection_.state->phase != ConnectionPhase::Disconnected) co_await is_down;
}

Task<> Mind::log_out() {
    co_await disconnect();
    co_await account_.sign_out();
}

void Mind::toggle() {
    connection_.toggle();
}

std::string Mind::failure() const {
    const auto& failure = connection_.state->failure;
    return failure ? explain(app_, *failure) : "";
}

void Mind::user_returned(bool was_away) {
    if (was_away) update_.forget_silence();
    meter_.user_returned();
    catching_up_.start(catch_up());  // he may have opened the way to the service just now
    parts_.scope.spawn_until_cancelled([](Mind* mind) -> Task<> {
        co_await mind->update_.check();
        mind->offer_update();
    }(this));
}

View Mind::view() {
    return [this]() -> View {
        const AccountState& now = *account_.state;
        if (now.phase == AccountPhase::SignedOut)
            return app_.banners.over(app_.floats.over(sign_in_.view()));
        if (now.phase == AccountPhase::Starting && now.email.empty())
            return Frame{
                .width = fill,
                .height = fill,
                .left = 32,
                .right = 32,
                .color = theme().page,
                .child = when(*keyring_asks_, Text{texts::keyring_asks(), type::subheadline,
                                                   theme().soft, any_lines, 0.5})};
        return screens_of(app_);
    };
}

}  // namespace torvale
