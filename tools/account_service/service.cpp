/*
 * Plays the account server in memory, without a socket of its own: answer() takes a request's head
 * and body, finds who is signed in by the access token, and picks a handler from one of two
 * tables. The handlers share the users, sessions, codes, puzzles and tickets kept in the service,
 * and mostly answer in JSON. Some steps need earlier ones: a solved puzzle gives a ticket, the
 * ticket gets a code mailed, and the code allows signing up or a new password. A ticket or code is
 * removed when it's accepted, so it serves once.
 */
#include "account_service/service.h"

#include <fmt/format.h>
#include <sodium.h>

#include <algorithm>
#include <array>
#include <utility>

#include "account_service/puzzle.h"
#include "base/base64.h"
#include "base/bytes.h"
#include "base/iso_time.h"
#include "base/number.h"
#include "base/percent.h"
#include "base/random.h"
#include "base/text.h"
#include "json/json.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using json::Value;
using Object = Value::Object;

// Holds for access tokens, which clients are told as 900 seconds. Refresh tokens aren't measured
// by it.
constexpr auto kTokenLife = 15min;
constexpr int64_t kDailyBytes = 500 << 20;
constexpr int64_t kReach = 5;  // how far off a piece may be

// The letters and digits never include a colon, which new_tokens() and refresh() rely on to find
// where the secret ends.
std::string new_secret(size_t length = 32) {
    return random_text(length, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789");
}

http::Answer give(const Value& body) {
    return {.type = "application/json", .body = json::write(body)};
}
http::Answer give_page(std::string text) {
    return {.type = "text/html; charset=utf-8",
            .body =
                "<!doctype html><meta charset=utf-8><body style='font:1.1rem system-ui;"
                "max-width:32rem;margin:4rem auto'>" +
                std::move(text)};
}
// The details come first in the object, followed by the code that tells clients what went wrong.
// give() leaves the status at its default, so it's set afterwards.
http::Answer refuse(uint16_t status, std::string code, Object details = {}) {
    details.push_back({"code", {std::move(code)}});
    details.push_back({"message", {"no"}});
    details.push_back({"request_id", {new_secret(8)}});
    http::Answer answer = give({std::move(details)});
    answer.status = status;
    return answer;
}

// Splits before decoding, so that an encoded & or = stays part of its value. A part without = is
// dropped, and of two equal names the later one counts.
std::map<std::string, std::string> read_query(std::string_view query) {
    std::map<std::string, std::string> values;
    for (const std::string_view pair : Split(query, '&'))
        if (const auto parts = split_once(pair, "="))
            values[percent_decode(parts->first)] = percent_decode(parts->second);
    return values;
}

// The SHA-256 of the verifier in URL-safe Base64, in the manner of PKCE. Whoever knows just the
// challenge can't work back to the verifier.
std::string challenge_of(std::string_view verifier) {
    std::array<uint8_t, crypto_hash_sha256_BYTES> digest;
    crypto_hash_sha256(digest.data(), as_bytes(verifier).data(), verifier.size());
    return to_base64(digest, Base64::UrlSafe);
}

// What a client is told of a device newly made for it. The token is given here and left out of the
// list in devices().
Value describe(int64_t id, const AccountService::Device& device) {
    return {Object{{"id", {id}}, {"token", {device.token}}}};
}

}  // namespace

struct AccountService::Request {
    std::string path;
    std::map<std::string, std::string> query;
    Value body;
    std::string host;   // by which the service was reached
    std::string email;  // of who is signed in; empty: nobody

    // A field that is missing or isn't a string reads as empty, so the handlers treat these cases
    // alike.
    std::string text(std::string_view name) const {
        const auto* found = body.find<std::string>(name);
        return found ? *found : "";
    }
};

// send_code() calls send_mail without asking whether it's set, so it starts as a function that
// does nothing.
AccountService::AccountService() : send_mail([](auto, auto) {}) {}

// An existing account with this address is replaced, with a new id and without its devices. Ids
// are counted together with those of the devices: after user 1, the first device gets 2.
void AccountService::add_user(const std::string& email, const std::string& password) {
    users[email] = {.id = ++last_id_, .password = password};
}

// Dropping the sessions ends access and refresh tokens alike, so each client has to sign in with
// the new password. The devices stay. reset_password() comes through here too.
void AccountService::change_password(const std::string& email, const std::string& password) {
    users.at(email).password = password;
    std::erase_if(sessions_, [&](const auto& session) { return session.second.email == email; });
}

// Ends the access tokens alone: answer() wants an expiry later than now, while refresh() doesn't
// look at it, so clients can still get new tokens.
void AccountService::expire_tokens() {
    for (auto& [token, session] : sessions_)
        session.expires = Clock::now();
}

http::Answer AccountService::answer(const http::RequestHead& head, std::string_view body) {
    using Handler = Answer (AccountService::*)(const Request&);
    // Needs no access token. Handlers that do need one stand in the second table, and may
    // therefore rely on request.email naming somebody.
    static const std::map<std::string, Handler, std::less<>> kOpen = {
        {"POST /api/v1/auth/login", &AccountService::sign_in},
        {"POST /api/v1/auth/register", &AccountService::sign_up},
        {"POST /api/v1/auth/ticket/redeem", &AccountService::redeem},
        {"POST /api/v1/auth/register/code", &AccountService::send_code},
        {"POST /api/v1/auth/password/reset/code", &AccountService::send_code},
        {"POST /api/v1/auth/password/reset", &AccountService::reset_password},
        {"POST /api/v1/auth/refresh", &AccountService::refresh},
        {"POST /api/v1/auth/logout", &AccountService::sign_out},
        {"POST /api/v1/captcha", &AccountService::make_puzzle},
        {"POST /api/v1/captcha/verify", &AccountService::check_puzzle},
        {"GET /api/v1/auth/google/start", &AccountService::start_google},
        {"GET /api/v1/site-config", &AccountService::site_config},
    };
    static const std::map<std::string, Handler, std::less<>> kForUsers = {
        {"GET /api/v1/client/bootstrap", &AccountService::bootstrap},
        {"GET /api/v1/client/routing-profiles", &AccountService::presets},
        {"GET /api/v1/devices", &AccountService::devices},
        {"POST /api/v1/devices", &AccountService::add_device},
        {"DELETE /api/v1/devices/", &AccountService::remove_device},
        {"POST /api/v1/auth/web-ticket", &AccountService::web_ticket},
    };

    Request request;
    // Without a question mark, find() gives npos, and the minimum makes that the end of the
    // target.
    const size_t question = std::min(head.target.find('?'), head.target.size());
    request.path = head.target.substr(0, question);
    request.host = head.headers.find("host").value_or("");
    // The last substr() starts at 1 when there is a question mark and at 0 when there is none:
    // "/a?b=1" leaves "b=1", and "/a" leaves nothing instead of reaching past the end.
    request.query = read_query(
        std::string_view(head.target).substr(question).substr(question < head.target.size()));
    // A body that is empty or isn't JSON becomes an empty value, in which the handlers find no
    // fields.
    request.body = json::read<Value>(body).value_or(Value());
    const std::string token(head.headers.find("authorization").value_or(""));
    // Sessions are kept by refresh token, so the access token has to be looked for in all of them.
    // If none fits, the email stays empty, which means nobody.
    for (const auto& [refresh, session] : sessions_)
        if (token == "Bearer " + session.access_token && session.expires > Clock::now())
            request.email = session.email;

    std::string name = head.method + " " + request.path;
    requests.push_back(name);
    // The id is cut off for the table: "DELETE /api/v1/devices/7" is looked up as "DELETE
    // /api/v1/devices/". request.path keeps the 7 for remove_device(), and the list of requests
    // has the full name.
    if (head.method == "DELETE") name.resize(name.rfind('/') + 1);
    if (const auto open = kOpen.find(name); open != kOpen.end())
        return (this->*open->second)(request);
    // A known path without a valid token gets 401, while an unknown one below /api/ gets 404
    // further down, signed in or not.
    if (const auto known = kForUsers.find(name); known != kForUsers.end())
        return request.email.empty() ? refuse(401, "UNAUTHORIZED")
                                     : (this->*known->second)(request);
    if (request.path == "/api/v1/endpoints") return give({Object{}});
    if (request.path.starts_with("/api/")) return refuse(404, "NOT_FOUND");
    return give_page("Here stands the page " + head.target.substr(0, question) +
                     " of the service's web site.");
}

Value AccountService::new_tokens(const std::string& email) {
    // The address rides along after the colon, so that an open service can recognize its owner
    // even when it has no such session.
    const std::string refresh = new_secret() + ":" + email, access = new_secret();
    sessions_[refresh] = {email, access, Clock::now() + kTokenLife};
    return {Object{{"access_token", {access}},
                   {"refresh_token", {refresh}},
                   {"expires_in", {int64_t(std::chrono::seconds(kTokenLife).count())}}}};
}

std::optional<Value> AccountService::register_device(User& user, const Value& device) {
    // A full account gets nothing back, and each caller tells of it in its own way: let_in()
    // within a successful answer, add_device() as a refusal.
    if (int64_t(user.devices.size()) >= most_devices) return {};
    const auto* name = device.find<std::string>("name");
    const auto* platform = device.find<std::string>("platform");
    // With a device_token set, all devices made from then on share it; otherwise each gets a
    // secret of its own.
    const Device made{.token = device_token.empty() ? new_secret() : device_token,
                      .name = name ? *name : "",
                      .platform = platform ? *platform : "",
                      .made = Clock::wall()};
    user.devices[++last_id_] = made;
    return describe(last_id_, made);
}

// The account has to exist already. device may be null, in which case none is registered and the
// answer mentions none.
http::Answer AccountService::let_in(const std::string& email, const Value* device, bool is_new) {
    User& user = users.at(email);
    Value answer = new_tokens(email);
    answer["user"] = {Object{{"id", {user.id}}, {"email", {email}}, {"kind", {"REGISTERED"}}}};
    answer["new_user"].data = is_new;
    if (device) {
        // A full list of devices doesn't spoil signing in: the tokens are given all the same, with
        // device_error in place of device.
        if (auto made = register_device(user, *device))
            answer["device"] = *std::move(made);
        else
            answer["device_error"].data = "DEVICE_LIMIT_REACHED";
    }
    return give(answer);
}

// Erasing is the check: it counts the tickets removed, so a ticket passes once. A missing one
// reads as empty and matches none, as each ticket has 32 letters or digits.
bool AccountService::take_check(const Request& request) {
    return std::erase(checks_, request.text("captcha_ticket")) != 0;
}

bool AccountService::take_code(const Request& request) {
    const auto code = codes_.find(request.text("email"));
    // A wrong code leaves the right one in place for another try; the right one is used up.
    if (code == codes_.end() || code->second != request.text("code")) return false;
    codes_.erase(code);
    return true;
}

http::Answer AccountService::sign_in(const Request& request) {
    // Comes before the password, so a ticket is spent even when the password turns out wrong, and
    // the next try needs another puzzle. While no check is wanted, tickets aren't touched.
    if (wants_check && !take_check(request)) return refuse(403, "CAPTCHA_REQUIRED");
    const std::string email = request.text("email");
    // An open service makes the missing account on the spot and, in the condition below, doesn't
    // compare passwords.
    if (is_open && !users.contains(email)) add_user(email, "");
    const auto user = users.find(email);
    if (user == users.end() || (!is_open && user->second.password != request.text("password")))
        return refuse(401, "INVALID_CREDENTIALS");
    return let_in(email, nullptr, false);
}

http::Answer AccountService::sign_up(const Request& request) {
    const std::string email = request.text("email");
    // The order matters for the code: a taken address leaves it unused, while a password under 8
    // bytes is refused after the code has been spent.
    if (users.contains(email)) return refuse(409, "EMAIL_TAKEN");
    if (!take_code(request)) return refuse(400, "CODE_INVALID");
    if (request.text("password").size() < 8) return refuse(400, "VALIDATION_FAILED");
    add_user(email, request.text("password"));
    return let_in(email, request.body.find("device"), true);
}

http::Answer AccountService::start_google(const Request& request) {
    const auto port = request.query.find("port"), challenge = request.query.find("challenge");
    // The port becomes part of the links on the page, so it has to be a number that fits 16 bits.
    if (port == request.query.end() || !parse_number<uint16_t>(port->second) ||
        challenge == request.query.end())
        return refuse(400, "VALIDATION_FAILED");
    const std::string ticket = new_secret(),
                      back = "http://127.0.0.1:" + port->second + "/auth/google";
    // Ties the ticket to the challenge, so that redeem() accepts it from whoever holds the
    // matching verifier. No account is made yet.
    tickets_[ticket] = challenge->second;
    return give_page(
        fmt::format("<p>This stands for the page of another company.<p><a "
                    "href='{0}?ticket={1}'>Sign in as someone@example.com</a><p><a "
                    "href='{0}?error=GOOGLE_FAILED'>Don't</a>",
                    back, ticket));
}

http::Answer AccountService::redeem(const Request& request) {
    // Takes the ticket out before the verifier is compared, so a wrong verifier uses it up as
    // well. An unknown ticket is caught first, as it has nothing mapped.
    const auto ticket = tickets_.extract(request.text("ticket"));
    if (!ticket || ticket.mapped() != challenge_of(request.text("verifier")))
        return refuse(400, "TICKET_INVALID");
    const std::string email = "someone@example.com";
    const bool is_new = !users.contains(email);
    // The password is random and told to nobody, so unless the service is open, logging in with
    // one takes a reset first.
    if (is_new) add_user(email, new_secret());
    return let_in(email, request.body.find("device"), is_new);
}

http::Answer AccountService::send_code(const Request& request) {
    // Asked for whatever wants_check says, unlike in sign_in().
    if (!take_check(request)) return refuse(403, "CAPTCHA_REQUIRED");
    const std::string email = request.text("email");
    // A new code takes the place of the former one for this address. Signing up and resetting
    // share the same store.
    codes_[email] = random_text(6, "0123456789");
    send_mail(email, codes_[email]);
    return give({Object{}});
}

http::Answer AccountService::reset_password(const Request& request) {
    const std::string email = request.text("email");
    // An unknown address and a wrong code get the same answer, and the code is used up only once
    // the account is known to exist.
    if (!users.contains(email) || !take_code(request)) return refuse(400, "CODE_INVALID");
    change_password(email, request.text("new_password"));
    return give({Object{}});
}

http::Answer AccountService::make_puzzle(const Request&) {
    const DrawnPuzzle puzzle = DrawnPuzzle::draw();
    const std::string id = new_secret();
    // Each puzzle keeps its own answer under its id, while gap holds that of the newest, for
    // whoever runs the service. The client gets the height of the piece but not this number.
    puzzles_[id] = gap = puzzle.gap_x;
    return give({Object{{"captcha_id", {id}},
                        {"background", {puzzle.background}},
                        {"piece", {puzzle.piece}},
                        {"width", {int64_t(DrawnPuzzle::kWidth)}},
                        {"height", {int64_t(DrawnPuzzle::kHeight)}},
                        {"piece_width", {int64_t(DrawnPuzzle::kPiece)}},
                        {"piece_height", {int64_t(DrawnPuzzle::kPiece)}},
                        {"piece_y", {int64_t(puzzle.gap_y)}}}});
}

http::Answer AccountService::check_puzzle(const Request& request) {
    // Taken out at once, so each puzzle allows one try, right or wrong.
    const auto puzzle = puzzles_.extract(request.text("captcha_id"));
    const auto* x = request.body.find<int64_t>("x");
    const auto* track = request.body.find<Value::Array>("track");
    // The earlier conditions guard the later ones, which read the puzzle and x. For a gap at 100,
    // x may be from 95 to 105, and the track needs at least two entries.
    if (!puzzle || !x || !track || track->size() < 2 || std::abs(*x - puzzle.mapped()) > kReach)
        return refuse(400, "CAPTCHA_FAILED");
    checks_.push_back(new_secret());
    return give({Object{{"captcha_ticket", {checks_.back()}}}});
}

http::Answer AccountService::refresh(const Request& request) {
    const std::string token = request.text("refresh_token");
    // The old refresh token goes as the new pair is made, so it works once. The expiry isn't
    // looked at: renewing is what an expired access token calls for.
    if (const auto session = sessions_.extract(token))
        return give(new_tokens(session.mapped().email));
    const size_t mark = token.find(':');
    if (!is_open || mark == token.npos) return refuse(401, "TOKEN_INVALID");
    const std::string email = token.substr(mark + 1);
    if (!users.contains(email)) add_user(email, "");
    return give(new_tokens(email));
}

http::Answer AccountService::sign_out(const Request& request) {
    const auto session = sessions_.extract(request.text("refresh_token"));
    const auto* device = request.body.find<int64_t>("device_id");
    // The session tells whose device it is, so without a known refresh token no device is removed.
    // The answer is the same either way.
    if (session && device) users.at(session.mapped().email).devices.erase(*device);
    return give({Object{}});
}

http::Answer AccountService::bootstrap(const Request&) {
    // Cuts the time to the start of its day and adds 24 hours, so the free traffic resets at the
    // next midnight.
    const auto tomorrow = std::chrono::floor<std::chrono::days>(Clock::wall()) + 24h;
    const Value free{Object{{"daily_bytes", {kDailyBytes}},
                            {"used_bytes", {int64_t(120 << 20)}},
                            {"resets_at", {to_iso_time(tomorrow)}}}};
    // Widened before the shift, because 2 << 30 doesn't fit a 32-bit int.
    const Value vip{Object{{"available_bytes", {int64_t(2) << 30}}, {"debt_bytes", {int64_t(0)}}}};
    return give({Object{{"nodes", nodes}, {"traffic", {Object{{"free", free}, {"vip", vip}}}}}});
}

http::Answer AccountService::devices(const Request& request) {
    Value::Array items;
    for (const auto& [id, device] : users.at(request.email).devices)
        items.push_back({Object{{"id", {id}},
                                {"name", {device.name}},
                                {"platform", {device.platform}},
                                {"created_at", {to_iso_time(device.made)}}}});
    return give({Object{{"items", {std::move(items)}}}});
}

http::Answer AccountService::add_device(const Request& request) {
    if (const auto made = register_device(users.at(request.email), request.body))
        return give(*made);
    // Tells the limit along with the code, which the device_error in let_in() doesn't.
    return refuse(409, "DEVICE_LIMIT_REACHED", {{"max_devices", {most_devices}}});
}

http::Answer AccountService::remove_device(const Request& request) {
    const auto id = parse_number<int64_t>(request.path.substr(request.path.rfind('/') + 1));
    // Looks just among the devices of who is signed in, so the id of somebody else's device gets
    // the same 404 as one that doesn't exist.
    if (!id || users.at(request.email).devices.erase(*id) == 0) return refuse(404, "NOT_FOUND");
    return give({Object{}});
}

// Built anew for each request, so a change of the version or the switches shows at the next one.
http::Answer AccountService::site_config(const Request&) {
    const Value release{Object{{"latest_version", {newest_version}}}};
    return give({Object{{"google_enabled", {offers_google}},
                        {"commerce_enabled", {sells}},
                        {"client", {Object{{"linux", release}}}}}});
}

http::Answer AccountService::web_ticket(const Request& request) {
    // Uses the host by which the client came, so the link leads back to this service, whose
    // give_page() answers it. What follows the # stays in the browser.
    return give(
        {Object{{"url", {"http://" + request.host + "/en/app/handoff#ticket=" + new_secret()}}}});
}

http::Answer AccountService::presets(const Request&) {
    return give(routing);
}

}  // namespace torvale
