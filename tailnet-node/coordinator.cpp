#include "tailnet-node/coordinator.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/domain_name.h"
#include "base/iso_time.h"
#include "base/random.h"
#include "base/text.h"

namespace torvale::tailnet {
namespace {

constexpr uint16_t kMostMachines = 65534;
constexpr size_t kLongestRequest = 64 * 1024;
constexpr std::string_view kLoginPath = "/login/";

std::string new_login() {
    return random_text(32, "abcdefghijklmnopqrstuvwxyz0123456789");
}

http::Reply say(uint16_t status, std::string text) {
    http::Reply reply{.status = status, .body = std::move(text) + "\n"};
    reply.headers.add("Content-Type", "text/plain; charset=utf-8");
    return reply;
}

Task<Result<std::string>> read_body(http::BodyReader* body) {
    std::string text;
    for (;;) {
        const Buffer piece = CO_TRY(co_await body->read());
        if (piece.empty()) co_return text;
        text += as_text(piece.data());
        if (text.size() > kLongestRequest) co_return fail(ErrorKind::InvalidData);
    }
}

}  // namespace

// What one machine hears for as long as it is connected: a line whenever something is new.
class Coordinator::News final : public http::PieceSource {
  public:
    News(Coordinator& coordinator, std::shared_ptr<Member> member)
        : coordinator_(coordinator), member_(std::move(member)) {
        ++member_->connections;
        member_->machine.online = true;
        coordinator_.has_changed();
    }
    ~News() override {
        if (--member_->connections > 0) return;
        member_->machine.online = false;
        member_->machine.last_seen = to_iso_time(std::chrono::system_clock::now());
        if (member_->is_ephemeral) coordinator_.members_.erase(member_->machine.key);
        coordinator_.has_changed();
    }

    Task<std::optional<std::string>> next() override {
        while (seen_ == coordinator_.version_)
            co_await coordinator_.changed_.wait();
        seen_ = coordinator_.version_;
        co_return json::write(coordinator_.map_for(*member_)) + "\n";
    }

  private:
    Coordinator& coordinator_;
    const std::shared_ptr<Member> member_;
    uint64_t seen_ = 0;
};

Task<http::Reply> Coordinator::answer(http::Request* request) {
    const std::string& path = request->head.target;
    if (request->head.method == "GET" && path.starts_with(kLoginPath))
        co_return log_in(std::string_view(path).substr(kLoginPath.size()));
    if (request->head.method != "POST" || !is_one_of(path, {"/join", "/leave"}))
        co_return say(404, "there is nothing here");
    const auto body = co_await read_body(&request->body);
    const auto read = body ? json::read<JoinRequest>(*body) : fail(body.error());
    if (!read) co_return say(400, read.error().text());
    co_return path == "/join" ? join(*read) : leave(*read);
}

Coordinator::Member* Coordinator::member_of(const JoinRequest& request) {
    std::shared_ptr<Member>& member = members_[request.key];
    if (member) return member->secret == request.secret ? member.get() : nullptr;
    ++last_number_;
    member = std::make_shared<Member>(Member{.secret = request.secret, .login = new_login()});
    member->machine = {
        .id = fmt::format("n{:03}", last_number_),
        .addresses = {fmt::format("100.64.{}.{}", last_number_ >> 8, last_number_ & 255),
                      fmt::format("fd74:6e65:7400::{:x}", last_number_)},
        .os = "linux",
        .key = request.key};
    return member.get();
}

http::Reply Coordinator::join(const JoinRequest& request) {
    if (last_number_ == kMostMachines && !members_.contains(request.key))
        return say(503, "there are no addresses left");
    Member* const member = member_of(request);
    if (!member) return say(403, "this is another machine's key");
    Machine& machine = member->machine;
    machine.name = free_name(request.name, *member);
    machine.dns_name = machine.name + "." + settings_.domain;
    machine.endpoint = request.endpoint;
    machine.exit_option = request.exit_option;
    machine.routes = request.routes;
    member->is_ephemeral = request.ephemeral;
    if (!settings_.auth_key.empty() && request.auth_key == settings_.auth_key)
        member->login.clear();
    http::Reply reply;
    reply.content = std::make_unique<News>(*this, members_[request.key]);
    return reply;
}

http::Reply Coordinator::leave(const JoinRequest& request) {
    Member* const member = member_of(request);
    if (!member) return say(403, "this is another machine's key");
    member->login = new_login();
    has_changed();
    return say(200, "goodbye");
}

http::Reply Coordinator::log_in(std::string_view login) {
    for (const auto& [key, member] : members_) {
        if (login.empty() || member->login != login) continue;
        member->login.clear();
        has_changed();
        return say(200, fmt::format("{} has joined {}", member->machine.name, settings_.domain));
    }
    return say(404, "this login is over");
}

std::string Coordinator::free_name(std::string_view wanted, const Member& member) const {
    std::string name = to_lower(wanted);
    std::ranges::replace(name, '.', '-');
    if (!is_host_name(name)) name = "machine";
    const auto is_taken = [&](const std::string& candidate) {
        return std::ranges::any_of(members_, [&](const auto& other) {
            return other.second.get() != &member && other.second->machine.name == candidate;
        });
    };
    std::string candidate = name;
    for (int number = 2; is_taken(candidate); ++number)
        candidate = fmt::format("{}-{}", name, number);
    return candidate;
}

Netmap Coordinator::map_for(const Member& member) const {
    if (!member.login.empty())
        return {.state = Netmap::kNeedsLogin,
                .tailnet = settings_.domain,
                .login_url = settings_.url + std::string(kLoginPath) + member.login};
    Netmap map{.state = Netmap::kRunning,
               .tailnet = settings_.domain,
               .suffix = settings_.domain,
               .self = member.machine};
    for (const auto& [key, other] : members_)
        if (other.get() != &member && other->login.empty()) map.peers.push_back(other->machine);
    map.dns.search = map.dns.local = {settings_.domain};
    map.dns.servers = settings_.forward;
    for (const auto& [domain, server] : settings_.forward)
        map.dns.forward.push_back(domain);
    for (const auto& [name, address] : settings_.records)
        map.dns.extra.push_back({name, address.contains(':') ? "AAAA" : "A", address});
    return map;
}

void Coordinator::has_changed() {
    ++version_;
    changed_.wake_all();
}

}  // namespace torvale::tailnet
