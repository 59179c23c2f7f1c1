/*
 * Keeps one user's session with the service and runs the requests that depend on it. `vault_`
 * holds what must survive a restart, and `state` is derived from it by publish(), so a change of
 * session goes through change_vault() first and publish() second. enter() begins a session and
 * end_session() ends it; in between, ask() gets its token from token(), which renews it through
 * refresh() when needed. Each co_await lets other calls change `vault_`, so the code compares
 * `sessions_` or the refresh token afterwards before it trusts what it knew.
 */
#include "account/account.h"

#include <fmt/format.h>

#include <chrono>
#include <string_view>
#include <utility>

#include "async/race.h"
#include "base/clock.h"
#include "base/iso_time.h"
#include "base/text.h"
#include "log/log.h"
#include "texts/text.h"

namespace torvale {
namespace {

using json::Value;
using Object = Value::Object;

using namespace std::chrono_literals;

constexpr auto kBetweenSaves = 1min;          // while the disk is full
constexpr auto kRefreshLimit = 2s;            // as the program exits
constexpr int64_t kRefreshBefore = 60;        // seconds
constexpr int64_t kClockTolerance = 60;       // between the service and this computer
constexpr const char* kPlatform = "windows";  // so the service calls every computer
constexpr std::string_view kDeviceLimit = "DEVICE_LIMIT_REACHED";

int64_t now() {
    // Rounded down to whole seconds since the epoch, the unit of `access_expires_at` and
    // `registering_since`.
    return std::chrono::floor<std::chrono::seconds>(Clock::wall()).time_since_epoch().count();
}

Error wrong_form(const char* what) {
    return {ErrorKind::InvalidData, fmt::format("the service gave no {}", what)};
}

std::optional<AccountDevice> read_device(const Value* value) {
    const auto* id = value ? value->find<int64_t>("id") : nullptr;
    const auto* token = value ? value->find<std::string>("token") : nullptr;
    // An empty token counts as none, so the caller sees no device rather than one without a
    // credential.
    if (!id || !token || token->empty()) return {};
    return AccountDevice{*id, *token};
}

bool read_tokens(const Value& answer, Session& session) {
    const auto* access = answer.find<std::string>("access_token");
    const auto* refresh = answer.find<std::string>("refresh_token");
    const auto* life = answer.find<int64_t>("expires_in");
    // All three are checked before the first is stored, so a failed read leaves the session as it
    // was. refresh() and read_session() both rely on this function for the tokens.
    if (!access || !refresh || !life) return false;
    session.access_token = *access;
    session.refresh_token = *refresh;
    session.access_expires_at = now() + *life;
    return true;
}

Result<Session> read_session(const Value& answer) {
    Session session;
    const Value* user = answer.find("user");
    const auto* id = user ? user->find<int64_t>("id") : nullptr;
    const auto* kind = user ? user->find<std::string>("kind") : nullptr;
    // A null `id` also covers a missing user, which makes the use of `user` below valid. A missing
    // kind is accepted, but a guest is not.
    if (!read_tokens(answer, session) || !id || (kind && *kind == "GUEST"))
        return fail(wrong_form("session"));
    session.user = *id;
    if (const auto* email = user->find<std::string>("email")) session.email = *email;
    // May be empty, and then load() registers this computer.
    session.device = read_device(answer.find("device"));
    return session;
}

// Without anything secret.
std::string name_of(const Session& session) {
    return fmt::format("user {} device {}", session.user,
                       session.device ? std::to_string(session.device->id) : "none");
}

Result<> without_answer(Result<Value> result) {
    if (!result) return fail(std::move(result).error());
    return {};
}

}  // namespace

Account::Account(Service service, VaultFile file, std::string computer)
    : service_(std::move(service)), file_(std::move(file)), computer_(std::move(computer)) {}

// Runs the change on a copy, then overwrites user, email and credential from `vault_`, so a change
// can't set these itself. Without a session everything but `was_signed_out` falls back to its
// default, and the phase is SignedOut whatever the change chose.
void Account::publish(auto change) {
    AccountState next = *state;
    change(next);
    if (const auto& session = vault_.session) {
        next.user = session->user;
        next.email = session->email;
        next.credential = session->device ? std::optional(session->device->token) : std::nullopt;
    } else {
        next = {.phase = AccountPhase::SignedOut, .was_signed_out = next.was_signed_out};
    }
    state = std::move(next);
}

// The file follows at once, but nobody waits for it: who is signed in stays so for this run.
void Account::change_vault(auto change) {
    change(vault_);
    is_saved_ = false;
    keeping_saved_.start(keep_saved());
}

Task<> Account::keep_saved() {
    // A failed save is tried again after a minute, until one succeeds.
    while (!co_await saving_.join([this] { return save(); }))
        co_await sleep(kBetweenSaves);
}

Task<bool> Account::save() {
    AccountVault saved;
    bool done = false;
    do {
        // `vault_` may change while the file is being written, so the copy is compared afterwards
        // and a newer vault is written in another round. The result is that of the last write,
        // which held the vault as it is now.
        saved = vault_;
        done = co_await file_.save(saved);
    } while (saved != vault_);
    co_return is_saved_ = done;
}

Task<> Account::close() {
    // The renewal comes first because it may put new tokens into `vault_`, which the save below
    // must include. After two seconds the wait ends, and what the vault then holds is saved.
    if (refreshing_.is_running())
        (void)co_await timeout(kRefreshLimit, refreshing_.join([this] { return refresh(); }));
    if (!is_saved_) (void)co_await saving_.join([this] { return save(); });
}

Task<> Account::start() {
    vault_ = co_await file_.load();
    log_info("account: loaded {}", vault_.session ? name_of(*vault_.session) : "null");
    // The empty change is enough, as publish() itself fills `state` from the vault just loaded.
    publish([](AccountState&) {});
    co_await prepare();
}

Task<> Account::prepare() {
    if (!vault_.session) co_return;
    (void)co_await loading_.join([this] { return load(); });  // `state` tells
}

Task<Result<>> Account::load() {
    for (;;) {
        // Noted anew in each round. If this is 1 and somebody signs in during the requests below,
        // enter() makes it 2, the answer is dropped, and the next round loads for the new session.
        const uint64_t session = sessions_;
        publish([](AccountState& next) { next.phase = AccountPhase::Starting; });
        Result<> done;
        if (!vault_.session->device) done = co_await register_device();
        Result<Value> data = Value();
        if (done) {
            data = co_await ask("GET", "/api/v1/client/bootstrap");
            done = without_answer(data);
        }
        // Signing out doesn't raise `sessions_`, so it is checked separately, and first: another
        // round would use a session that isn't there. end_session() has already published the
        // signed-out state.
        if (!vault_.session) co_return done;
        if (sessions_ != session) continue;  // somebody has signed in anew meanwhile
        publish([&](AccountState& next) {
            next.phase = done ? AccountPhase::Ready : AccountPhase::Failed;
            next.problem = done ? nullptr : std::make_shared<const Error>(done.error());
            if (done)
                next.bootstrap =
                    data->as<Object>() ? std::make_shared<const Value>(*std::move(data)) : nullptr;
        });
        if (!done) log_info("account: prepare failed: {}", done.error().text());
        co_return done;
    }
}

Value Account::computer() const {
    return {Object{{"name", {computer_}}, {"platform", {kPlatform}}}};
}

// Needs a session in the vault. Moves the device into it and clears `registering_since`, which
// marks the registration as finished. The publish() that follows passes the device's token on as
// the credential and takes back a device limit reported before.
void Account::adopt(AccountDevice device) {
    change_vault([&](AccountVault& vault) {
        vault.known_devices.erase(std::to_string(vault.session->user));
        vault.registering_since.reset();
        vault.session->device = std::move(device);
    });
    log_info("account: device ready {}", name_of(*vault_.session));
    publish([](AccountState& next) { next.device_limit.reset(); });
}

// A registration whose answer was lost may have made a device that nobody uses.
Task<Result<>> Account::remove_orphans(Value::Array devices, int64_t since) {
    std::vector<int64_t> orphans;
    for (const Value& device : devices) {
        const auto* id = device.find<int64_t>("id");
        const auto* name = device.find<std::string>("name");
        const auto* platform = device.find<std::string>("platform");
        const auto* made = device.find<std::string>("created_at");
        const auto time = made ? parse_iso_time(*made) : std::nullopt;
        // The name and platform must be the ones computer() sends, and the device must be no older
        // than the attempt, give or take the clocks: with `since` at 1000, one made at 940 counts
        // and one made at 939 doesn't.
        if (id && name && platform && time && *name == computer_ && *platform == kPlatform &&
            *time >= std::chrono::sys_seconds(std::chrono::seconds(since - kClockTolerance)))
            orphans.push_back(*id);
    }
    for (const int64_t id : orphans) {
        const auto removed = co_await ask("DELETE", fmt::format("/api/v1/devices/{}", id));
        const auto* refusal = removed ? nullptr : removed.error().find<ServiceRefusal>();
        // A 404 means that the device is already gone, which is as good as removed. Another
        // failure stops here, before a new registration, and `registering_since` stays set for the
        // next attempt.
        if (!removed && !(refusal && refusal->status == 404)) co_return fail(removed.error());
    }
    co_return Result<>{};
}

// Gives the session a device in up to three steps: take back the one known from an earlier session
// if the account still lists it, remove what an unfinished registration left behind, and then
// register anew. Needs a session on entry.
Task<Result<>> Account::register_device() {
    const uint64_t session = sessions_;
    const std::string user = std::to_string(vault_.session->user);
    const auto is_over = [this, session] { return !vault_.session || sessions_ != session; };
    const auto known = vault_.known_devices.find(user);
    const std::optional<AccountDevice> device =
        known == vault_.known_devices.end() ? std::nullopt : std::optional(known->second);
    const std::optional<int64_t> since = vault_.registering_since;
    // With neither a known device nor an unfinished registration there is nothing to look for, and
    // the list isn't requested.
    if (device || since) {
        const Value answer = CO_TRY(co_await ask("GET", "/api/v1/devices"));
        const auto* items = answer.find<Value::Array>("items");
        const Value::Array devices = items ? *items : Value::Array();
        if (is_over()) co_return fail({ErrorKind::Cancelled, std::make_shared<NotSignedIn>()});
        for (const Value& item : devices)
            if (const auto* id = item.find<int64_t>("id"); device && id && *id == device->id) {
                adopt(*device);
                co_return Result<>{};
            }
        if (since) CO_TRY(co_await remove_orphans(devices, *since));
    }
    // Set before the request goes out, so that a lost answer leaves a trace from which
    // remove_orphans() can start next time.
    change_vault([&](AccountVault& vault) {
        vault.known_devices.erase(user);
        vault.registering_since = now();
    });
    const auto answer = co_await ask("POST", "/api/v1/devices", computer());
    if (!answer) {
        const auto* silence = answer.error().find<NoAnswer>();
        // The mark goes when the service refused or the request can't have arrived, as no device
        // was made then. It stays when the request may have arrived.
        if (!silence || !silence->may_have_arrived)
            change_vault([](AccountVault& vault) { vault.registering_since.reset(); });
        const auto* refusal = answer.error().find<ServiceRefusal>();
        // The device limit is reported as success, so that load() goes on to fetch the account's
        // data. Other errors are passed on.
        if (!refusal || refusal->code != kDeviceLimit) co_return fail(answer.error());
        log_info("account: device limit reached");
        const auto* limit = refusal->details.find<int64_t>("max_devices");
        publish([&](AccountState& next) { next.device_limit = limit ? *limit : 0; });
        co_return Result<>{};  // all but connecting works
    }
    auto made = read_device(&*answer);
    // `registering_since` is still set here, so the next attempt looks for the device this answer
    // failed to describe.
    if (!made) co_return fail(wrong_form("device"));
    if (is_over()) co_return fail({ErrorKind::Cancelled, std::make_shared<NotSignedIn>()});
    adopt(*std::move(made));
    co_return Result<>{};
}

Task<Result<std::string>> Account::token(std::string refused) {
    for (;;) {
        if (!vault_.session)
            co_return fail({ErrorKind::Cancelled, std::make_shared<NotSignedIn>()});
        // With an expiry of 4600 the token is handed out until 4539 and renewed from 4540 on.
        // `refused` is a token the service has just turned down; if another call has renewed it
        // meanwhile, the stored one differs and is returned without a further renewal.
        if (vault_.session->access_token != refused &&
            vault_.session->access_expires_at > now() + kRefreshBefore)
            co_return vault_.session->access_token;
        const auto done = co_await refreshing_.join([this] { return refresh(); });
        if (done && vault_.session) co_return vault_.session->access_token;
        // NotSignedIn means that the session changed during the renewal, so the loop looks again:
        // it finds the new session, or none and gives up.
        if (!done && !done.error().find<NotSignedIn>()) co_return fail(done.error());
    }
}

Task<Result<>> Account::refresh() {
    const std::string token = vault_.session->refresh_token;
    const ServiceRequest request{.method = "POST",
                                 .path = "/api/v1/auth/refresh",
                                 .body = Value{Object{{"refresh_token", {token}}}}};
    auto answer = co_await service_.ask(request);
    // The answer may have been lost after the service had acted, so the same request is sent once
    // more. A second silence is returned as an error.
    if (const auto* silence = answer ? nullptr : answer.error().find<NoAnswer>();
        silence && silence->may_have_arrived)
        answer = co_await service_.ask(request);

    // The waits above leave time to sign out or in anew. An answer for an earlier session must
    // neither end the present one nor overwrite its tokens.
    const bool is_current = vault_.session && vault_.session->refresh_token == token;
    if (!answer) {
        const auto* refusal = answer.error().find<ServiceRefusal>();
        // Just these two statuses end the session. With others, such as 500, or without an answer
        // the user stays signed in and the call fails.
        if (is_current && refusal && (refusal->status == 401 || refusal->status == 403)) {
            log_info("account: session rejected {}", name_of(*vault_.session));
            end_session(/*by_service=*/true);
        }
        co_return fail(answer.error());
    }
    if (!is_current) co_return fail({ErrorKind::Cancelled, std::make_shared<NotSignedIn>()});
    // Copied after the wait, so that a device adopted during the renewal is kept; read_tokens()
    // replaces the tokens and the expiry alone.
    Session session = *vault_.session;
    if (!read_tokens(*answer, session)) co_return fail(wrong_form("tokens"));
    change_vault([&](AccountVault& vault) { vault.session = std::move(session); });
    co_return Result<>{};
}

Task<Result<Value>> Account::ask(std::string method, std::string path, std::optional<Value> body) {
    ServiceRequest request{
        .method = std::move(method), .path = std::move(path), .body = std::move(body)};
    request.token = CO_TRY(co_await token());
    auto answer = co_await service_.ask(request);
    const auto* refusal = answer ? nullptr : answer.error().find<ServiceRefusal>();
    // A 401 with this code is taken as a stale token, and the request is repeated once with
    // another. The second answer is returned whatever it is.
    if (!refusal || refusal->status != 401 || refusal->code != "UNAUTHORIZED") co_return answer;
    request.token = CO_TRY(co_await token(request.token));
    co_return co_await service_.ask(request);
}

Task<Result<>> Account::enter(ServiceRequest request, const char* how) {
    // Waits for the sign-out to finish, since its end erases the user's known device and would
    // otherwise act on the vault of the new session.
    if (leaving_.is_running()) co_await sign_out();  // it takes this computer off the account
    request.method = "POST";
    const Value answer = CO_TRY(co_await service_.ask(std::move(request)));
    Session session = CO_TRY(read_session(answer));
    const bool is_same_user = vault_.session && vault_.session->user == session.user;
    // Raised before prepare(), so that a load() still running for the earlier session notices and
    // starts over.
    ++sessions_;
    change_vault([&](AccountVault& vault) { vault.session = std::move(session); });
    log_info("account: {} {}", how, name_of(*vault_.session));
    // Resets the phase, the problem and the device limit for the new session. The bootstrap stays
    // if the same user has signed in again, and is dropped for another, who must not see it.
    publish(
        [&](AccountState& next) { next = {.bootstrap = is_same_user ? next.bootstrap : nullptr}; });
    // A failure here shows in `state`, and signing in still counts as a success.
    co_await prepare();
    co_return Result<>{};
}

Task<Result<>> Account::sign_in(std::string email, std::string password, std::string check) {
    // No device is sent here, unlike in sign_up() and sign_in_with(), so an answer without one
    // leaves the registration to load().
    Value body{Object{{"email", {std::string(trim(email))}}, {"password", {std::move(password)}}}};
    if (!check.empty()) body["captcha_ticket"].data = std::move(check);
    return enter({.path = "/api/v1/auth/login", .body = std::move(body)}, "logged in");
}

Task<Result<>> Account::sign_up(SignUp form) {
    Value body{Object{{"email", {std::string(trim(form.email))}},
                      {"code", {std::string(trim(form.code))}},
                      {"password", {std::move(form.password)}},
                      {"locale", {std::string(code_of(*language))}},
                      {"device", computer()}}};
    if (const auto invite = trim(form.invite_code); !invite.empty())
        body["invite_code"].data = std::string(invite);
    return enter({.path = "/api/v1/auth/register", .body = std::move(body)}, "registered");
}

Task<Result<>> Account::sign_in_with(SignInTicket ticket) {
    return enter({.path = "/api/v1/auth/ticket/redeem",
                  .body = Value{Object{{"ticket", {std::move(ticket.ticket)}},
                                       {"verifier", {std::move(ticket.verifier)}},
                                       {"device", computer()}}}},
                 "google sign-in");
}

Task<> Account::sign_out() {
    // leave() reads the session at its start, so it must not begin without one. While it is
    // already running the session is gone, and the caller joins that run.
    if (!vault_.session && !leaving_.is_running()) co_return;
    (void)co_await leaving_.join([this] { return leave(); });  // which has logged it
}

// The service may go on to know this computer, so it isn't forgotten here either.
void Account::end_session(bool by_service) {
    change_vault([](AccountVault& vault) {
        const Session& session = *vault.session;
        // Kept under the user's id, where register_device() finds it when the same user signs in
        // again.
        if (session.device) vault.known_devices[std::to_string(session.user)] = *session.device;
        vault.session.reset();
    });
    publish([&](AccountState& next) { next.was_signed_out = by_service; });
}

Task<Result<>> Account::leave() {
    // A copy, as end_session() clears the vault before the request that needs these values is
    // sent. The user is thus signed out here without waiting for the service.
    const Session session = *vault_.session;
    Value body{Object{{"refresh_token", {session.refresh_token}}}};
    if (session.device) body["device_id"].data = session.device->id;
    log_info("account: logged out");
    end_session(/*by_service=*/false);

    const auto told = co_await service_.ask({.method = "POST",
                                             .path = "/api/v1/auth/logout",
                                             .body = std::move(body),
                                             .may_repeat = true});
    // Forgotten once the service has confirmed the logout. After a failure the device stays known,
    // and the next registration checks whether the account still lists it.
    if (told)
        change_vault(
            [&](AccountVault& vault) { vault.known_devices.erase(std::to_string(session.user)); });
    else
        log_info("account: logout request failed: {}", told.error().text());
    co_return Result<>{};
}

Task<Result<>> Account::send_code(CheckPurpose purpose, std::string email, std::string check) {
    co_return without_answer(co_await service_.ask(
        {.method = "POST",
         .path = purpose == CheckPurpose::SignUp ? "/api/v1/auth/register/code"
                                                 : "/api/v1/auth/password/reset/code",
         .body = Value{Object{{"email", {std::string(trim(email))}},
                              {"captcha_ticket", {std::move(check)}}}}}));
}

Task<Result<>> Account::reset_password(std::string email, std::string code, std::string password) {
    co_return without_answer(
        co_await service_.ask({.method = "POST",
                               .path = "/api/v1/auth/password/reset",
                               .body = Value{Object{{"email", {std::string(trim(email))}},
                                                    {"code", {std::string(trim(code))}},
                                                    {"new_password", {std::move(password)}}}}}));
}

Task<Result<Value>> Account::get_check(CheckPurpose purpose) {
    return service_.ask({.method = "POST",
                         .path = "/api/v1/captcha",
                         .body = Value{Object{{"purpose", {std::string(word_of(purpose))}}}},
                         .may_repeat = true});
}

Task<Result<std::string>> Account::pass_check(CheckAnswer answer) {
    Value::Array track;
    // The points keep their order, each as its position and its time.
    for (const CheckAnswer::Point& point : answer.track)
        track.push_back({Object{{"x", {point.x}}, {"t", {point.time}}}});
    const Value reply = CO_TRY(co_await service_.ask(
        {.method = "POST",
         .path = "/api/v1/captcha/verify",
         .body = Value{Object{
             {"captcha_id", {answer.id}}, {"x", {answer.x}}, {"track", {std::move(track)}}}}}));
    const auto* ticket = reply.find<std::string>("captcha_ticket");
    // An empty ticket is refused here, because sign_in() takes an empty `check` as none and would
    // leave it out.
    if (!ticket || ticket->empty()) co_return fail(wrong_form("ticket"));
    co_return *ticket;
}

Task<Result<Value>> Account::site_config() {
    return service_.ask({.method = "GET", .path = "/api/v1/site-config"});
}

}  // namespace torvale
