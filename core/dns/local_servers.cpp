#include "dns/local_servers.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "async/wait_for.h"
#include "base/domain_name.h"
#include "dns/dns_parts.h"
#include "dns/plain_upstream.h"
#include "dns/server_choice.h"
#include "platform/machine.h"

namespace torvale::dns {
namespace {

constexpr std::chrono::seconds kPatience{1};  // servers drop answers that took them two

bool has_fake_address(const FakeIps& fake_ips, const Message& query, const Message& answer) {
    const std::string name = query.questions[0].name.text();
    return std::ranges::any_of(addresses_in(answer.answers), [&](const IpAddress& address) {
        return fake_ips.is_of(address, name);
    });
}

std::shared_ptr<Upstream> reach(std::shared_ptr<const DialEnvironment> environment,
                                const SocketAddress& server, UpstreamDialer::Way way,
                                std::string name) {
    return std::make_shared<PlainUpstream>(
        server, Network::Udp,
        std::make_shared<UpstreamDialer>(std::move(environment), way, std::move(name), nullptr));
}

class LocalUpstream final : public Upstream {
  public:
    LocalUpstream(std::shared_ptr<Upstream> server,
                  std::shared_ptr<const DialEnvironment> environment)
        : server_(std::move(server)), environment_(std::move(environment)) {}

    Task<Result<Message>> exchange(Message query, Asker asker) override {
        const PartsPtr parts = environment_->own.lock();
        if (!parts) co_return fail(ErrorKind::NotConnected);
        LocalServers& servers = *parts->local_servers;
        const Question question = query.questions[0];
        const auto wait = servers.begin(question, asker.purpose);
        Message answer = CO_TRY(co_await server_->exchange(query, asker));
        if (wait->seconds_to_live)
            for_each_record(answer, [&](Record& record) { record.ttl = *wait->seconds_to_live; });
        // It has asked before, for a program, and remembers what it got.
        UpstreamGroup behind;
        if (has_fake_address(parts->fake_ips, query, answer))
            for (const SocketAddress& next : servers.ways_of(question)) {
                const auto way = asker.purpose == ResolvePurpose::App ? way_for_programs(next.ip)
                                                                      : UpstreamDialer::Way::Direct;
                behind.push_back(
                    reach(environment_, next, way, normalize_domain_name(question.name.text())));
            }
        if (behind.empty()) co_return answer;
        co_return CO_TRY(co_await ask_group(std::move(behind), std::move(query), std::move(asker)))
            .message;
    }
    std::string name() const override { return server_->name(); }
    void drop_connections() override { server_->drop_connections(); }

  private:
    const std::shared_ptr<Upstream> server_;
    const std::shared_ptr<const DialEnvironment> environment_;
};

}  // namespace

UpstreamDialer::Way way_for_programs(const IpAddress& server) {
    const bool is_near = std::ranges::any_of(interface_addresses(), [&](const auto& own) {
        return IpNetwork(own.ip, own.prefix_length).contains(server);
    });
    return is_near ? UpstreamDialer::Way::Direct : UpstreamDialer::Way::Rules;
}

std::shared_ptr<LocalServers::Wait> LocalServers::begin(const Question& question,
                                                        ResolvePurpose purpose) {
    std::erase_if(waits_, [](const auto& wait) { return wait.expired(); });
    auto wait = std::make_shared<Wait>(question, purpose);
    add_name(*wait, normalize_domain_name(question.name.text()));
    waits_.push_back(wait);
    changed_.wake_all();
    return wait;
}

Task<> LocalServers::until_it_waits_for(const Message* query) {
    while (!waits_for(*query))
        (void)co_await race(wait_for(&changed_), sleep(kPatience));
}

bool LocalServers::waits_for(const Message& query, bool for_programs) const {
    const std::string name = normalize_domain_name(query.questions[0].name.text());
    return std::ranges::any_of(waits_, [&](const auto& one) {
        const auto wait = one.lock();
        if (!wait || (!for_programs && wait->purpose == ResolvePurpose::App)) return false;
        // A server may remember name servers from before the core began, but not their addresses.
        // Nothing tells its questions for those from what programs want to know, and without a node
        // they have no other way.
        const bool is_stuck =
            wait->purpose == ResolvePurpose::ProxyServer && Clock::now() - wait->begun >= kPatience;
        return wait->names.contains(name) || (is_stuck && !query.recursion_desired);
    });
}

void LocalServers::add_name(Wait& wait, std::string_view name) {
    constexpr size_t kMostNames = 1000;
    if (wait.names.size() >= kMostNames || !wait.names.emplace(name).second) return;
    if (const auto* next = next_.find(std::string(name)))
        for (const std::string& one : *next)
            add_name(wait, one);
    const size_t dot = name.find('.');
    add_name(wait, dot == name.npos ? "" : name.substr(dot + 1));
}

void LocalServers::follow(const Message& answer) {
    constexpr size_t kMostFromOne = 16;
    const auto normal = [](const Name& name) { return normalize_domain_name(name.text()); };
    for_each_record(answer, [&](const Record& record) {
        if (record.type != Type::Ns && record.type != Type::Cname) return;
        const std::string from = normal(record.name);
        const std::string to = normal(Name::from_wire({record.data.begin(), record.data.end()}));
        if (record.type == Type::Cname) aliases_.insert(to, alias_of(from));

        const auto* known = next_.find(from);
        std::vector<std::string> next = known ? *known : std::vector<std::string>();
        std::erase(next, to);
        next.insert(next.begin(), to);
        if (next.size() > kMostFromOne) next.pop_back();
        next_.insert(from, std::move(next));
        for (const auto& one : waits_)
            if (const auto wait = one.lock(); wait && wait->names.contains(from)) {
                add_name(*wait, to);
                changed_.wake_all();
            }
    });
}

std::string LocalServers::alias_of(const std::string& name) {
    const std::string* alias = aliases_.find(name);
    return alias ? *alias : name;
}

void LocalServers::pass_by(const Question& question, Message& answer) {
    const uint32_t seconds = least_ttl(answer);
    const std::string key = question_key(question);
    for (const auto& one : waits_)
        if (const auto wait = one.lock(); wait && question_key(wait->question) == key)
            wait->seconds_to_live = seconds;
    for_each_record(answer, [](Record& record) { record.ttl = 0; });
}

void LocalServers::note_way(const Question& question, const SocketAddress& server) {
    constexpr size_t kMost = 4;
    std::vector<SocketAddress> ways = ways_of(question);
    std::erase(ways, server);
    ways.insert(ways.begin(), server);
    if (ways.size() > kMost) ways.pop_back();
    ways_.insert(question_key(question), std::move(ways));
}

std::vector<SocketAddress> LocalServers::ways_of(const Question& question) {
    const auto* ways = ways_.find(question_key(question));
    return ways ? *ways : std::vector<SocketAddress>();
}

std::shared_ptr<Upstream> with_local_server(std::shared_ptr<Upstream> server,
                                            const IpAddress& address,
                                            std::shared_ptr<const DialEnvironment> environment) {
    if (!is_own_address(address)) return server;
    return std::make_shared<LocalUpstream>(std::move(server), std::move(environment));
}

}  // namespace torvale::dns
