#include "proxy/ssh/client.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <utility>

#include "async/runtime.h"
#include "base/random.h"
#include "dial/refusal.h"
#include "dial/session_slot.h"
#include "outbound/node_stack.h"
#include "proxy/ssh/host_keys.h"
#include "proxy/ssh/node.h"
#include "ssh/session.h"

namespace torvale {
namespace {

constexpr auto kDialLimit = std::chrono::seconds(15);  // others may wait for the session too

// One of the programs that most people use.
std::string pick_client_name() {
    const size_t version = random_below(2) == 0 ? 70 + random_below(10) : 80 + random_below(9);
    return fmt::format("SSH-2.0-OpenSSH_{}.{}", version / 10, version % 10);
}

Result<std::string> read_key_file(const Home* home, const std::string& path) {
    constexpr uint64_t kLongest = 64 * 1024 * 1024;
    if (!home) return read_named_file(home, path, kLongest);
    const auto place = home->resolve_for_profile(path);
    if (!place) return fail(ErrorKind::InvalidInput, "path is not subpath of home directory");
    return home->read(*place, kLongest);
}

Result<std::shared_ptr<const ssh::PrivateKey>> read_key(const SshOptions& options,
                                                        const Home* home) {
    std::string text = options.private_key;
    if (!text.contains("PRIVATE KEY")) text = TRY(read_key_file(home, text));
    return ssh::PrivateKey::read(text, options.private_key_passphrase);
}

std::unexpected<Error> refuse_rsa() {
    return fail(ErrorKind::InvalidInput, "ssh RSA host keys are not implemented yet");
}

Result<std::vector<std::string>> read_algorithms(const std::vector<std::string>& names) {
    if (names.empty())
        return std::vector<std::string>{"ecdsa-sha2-nistp256", "ecdsa-sha2-nistp384",
                                        "ecdsa-sha2-nistp521", "ssh-ed25519"};
    for (const std::string& name : names) {
        if (name == "ssh-rsa" || name == "rsa-sha2-256" || name == "rsa-sha2-512")
            return refuse_rsa();
        const size_t at = name.find('@');
        const bool is_extension = at != name.npos && at + 1 < name.size() && at == name.rfind('@');
        if (!is_extension && !ssh::is_key_algorithm(name))
            return fail(ErrorKind::InvalidInput, "ssh: unknown host key algorithm " + name);
    }
    return names;
}

Result<std::vector<ssh::PublicKey>> read_host_keys(const std::vector<std::string>& lines) {
    std::vector<ssh::PublicKey> keys;
    for (const std::string& line : lines) {
        auto key = ssh::PublicKey::read_line(line);
        if (!key) return fail(ErrorKind::InvalidInput, "parse host key: not an OpenSSH public key");
        if (key->algorithm == "ssh-rsa") return refuse_rsa();
        keys.push_back(std::move(*key));
    }
    return keys;
}

struct Node {
    NodeStack stack;
    ssh::Login login;
    std::string client_name;
    std::vector<std::string> algorithms;
    std::vector<ssh::PublicKey> host_keys;  // none: the first one that the server shows
    HostKeys known_keys;
    TaskScope scope;

    std::string server() const { return stack.server.address.text(); }
};

using NodePtr = std::shared_ptr<const Node>;

// A server with several keys has to show one that is known, not just any.
Task<std::vector<std::string>> algorithms_for(NodePtr node) {
    std::vector<ssh::PublicKey> keys = node->host_keys;
    if (keys.empty())
        if (auto known =
                co_await run_blocking([node] { return node->known_keys.find(node->server()); }))
            keys.push_back(std::move(*known));
    const auto is_of_known_key = [&](const std::string& name) {
        return std::ranges::find(keys, name, &ssh::PublicKey::algorithm) != keys.end();
    };
    std::vector<std::string> algorithms;
    std::ranges::copy_if(node->algorithms, std::back_inserter(algorithms), is_of_known_key);
    std::ranges::copy_if(node->algorithms, std::back_inserter(algorithms),
                         std::not_fn(is_of_known_key));
    co_return algorithms;
}

Task<Result<>> check_host_key(NodePtr node, ssh::PublicKey key) {
    const auto& expected = node->host_keys;
    const bool is_right = expected.empty() ? CO_TRY(co_await run_blocking([node, key] {
        return node->known_keys.is_known(node->server(), key);
    }))
                                           : std::ranges::find(expected, key) != expected.end();
    if (!is_right) co_return fail(refuse_host_key(key, expected.empty()));
    co_return Result<>{};
}

Task<Result<std::shared_ptr<ssh::Session>>> connect(NodePtr node, DialContext context) {
    auto stream = CO_TRY(co_await node->stack.open(std::move(context)));
    ssh::Transport::Options options{.name = node->client_name,
                                    .host_key_algorithms = co_await algorithms_for(node),
                                    .check_host_key = [node](ssh::PublicKey key) {
                                        return check_host_key(node, std::move(key));
                                    }};
    auto session = co_await ssh::Session::begin(std::move(stream), std::move(options), node->login,
                                                node->scope);
    if (!session) co_return fail(session.error().while_doing("ssh"));
    co_return session;
}

Task<Result<std::shared_ptr<ssh::Session>>> dial(NodePtr node, DialContext context) {
    return timeout(kDialLimit, connect(std::move(node), std::move(context)));
}

class SshOutbound final : public Outbound {
  public:
    SshOutbound(const NodeConfig& node, Node parts)
        : info_(node_info_of(node, parts.stack, false)),
          node_(std::make_shared<const Node>(std::move(parts))),
          sessions_(node_->scope, node_, dial) {}

    const NodeInfo& node_info() const override { return info_; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        const auto deadline = context.deadline;
        const auto session = CO_TRY(co_await sessions_.acquire(std::move(context)));
        auto stream = co_await within(deadline, session->connect(std::move(to)));
        if (stream) co_return stream;
        const Error error = stream.error().while_doing("ssh");
        using Refusal = ssh::ChannelRefusal;
        const auto* refusal = error.find<Refusal>();
        if (refusal && refusal->reason == Refusal::Reason::ConnectFailed)
            co_return fail(refuse_dial(DialRefusal::Reason::TargetRefused, error.text()));
        co_return fail(error);
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext, Address) override {
        return Result<std::unique_ptr<PacketSession>>(
            fail(refuse_dial(DialRefusal::Reason::UdpUnsupported, *info_.name)));
    }

    // Streams that are open may outlive the change.
    void on_network_changed() override {
        sessions_.reset();
        node_->stack.reset();
    }

  private:
    const NodeInfo info_;
    const NodePtr node_;
    SessionSlot<ssh::Session> sessions_;
};

}  // namespace

Result<std::shared_ptr<Outbound>> build_ssh(const NodeConfig& node, const NodeSupplies& supplies) {
    const auto& options = static_cast<const SshOptions&>(*node.options);
    ssh::Login login{.user = options.username, .key = nullptr, .password = options.password};
    if (!options.private_key.empty()) {
        auto key = read_key(options, supplies.home.get());
        if (!key) return fail(key.error().while_doing("ssh private-key"));
        login.key = std::move(*key);
    }
    auto algorithms = TRY(read_algorithms(options.host_key_algorithms));
    auto host_keys = TRY(read_host_keys(options.host_keys));
    return std::make_shared<SshOutbound>(
        node, Node{.stack = TRY(build_stack(node, options.server, NodeTls(), supplies)),
                   .login = std::move(login),
                   .client_name = pick_client_name(),
                   .algorithms = std::move(algorithms),
                   .host_keys = std::move(host_keys),
                   .known_keys = HostKeys(supplies.home),
                   .scope = supplies.scope});
}

}  // namespace torvale
