#include "mesh/slot.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "async/race.h"
#include "async/run_to_end.h"
#include "async/runtime.h"
#include "base/domain_name.h"
#include "base/iso_time.h"
#include "base/text.h"
#include "dial/context.h"
#include "log/log.h"
#include "platform/machine.h"
#include "tunnel/running_snapshot.h"

namespace torvale::mesh {
namespace {

using namespace std::chrono_literals;

constexpr auto kRequestLimit = 30s;
constexpr auto kNameLimit = 5s;

// How the library brings a node up.
struct StartParameters {
    std::string hostname;
    std::string auth_key;
    std::string control_url;
    std::string state_dir;
    bool ephemeral;
    bool accept_routes;
    std::string exit_node;
    bool exit_node_allow_lan_access;
    bool via;  // the node's own connections go through the core
    std::vector<std::string> extra_root_cas;

    void describe(json::Record& record) {
        record("hostname", hostname);
        record("auth_key", auth_key);
        record("control_url", control_url);
        record("state_dir", state_dir);
        record("ephemeral", ephemeral);
        record("state_in_memory", ephemeral);
        record("accept_routes", accept_routes);
        record("exit_node", exit_node);
        record("exit_node_allow_lan_access", exit_node_allow_lan_access);
        record("via", via);
        record("extra_root_cas", extra_root_cas);
    }
};

struct Request {
    std::string op;
    std::optional<std::string> addr = {};
    std::optional<std::string> exit_node = {};
    std::optional<int64_t> timeout_ms = {};

    void describe(json::Record& record) {
        record("op", op);
        record("addr", addr);
        record("exit_node", exit_node);
        record("timeout_ms", timeout_ms);
    }
};

bool is_service(const IpAddress& ip) {
    static const IpAddress kServices[] = {*IpAddress::parse("100.100.100.100"),
                                          *IpAddress::parse("fd7a:115c:a1e0::53")};
    return std::ranges::find(kServices, ip) != std::end(kServices);
}

int64_t milliseconds_at(const std::string& text) {
    const auto time = parse_iso_time(text);
    return time ? std::chrono::duration_cast<std::chrono::milliseconds>(time->time_since_epoch())
                      .count()
                : 0;
}

ipc::MeshState state_of(const Digest& digest) {
    if (digest.state == "NeedsLogin") return ipc::MeshState::NeedsLogin;
    if (digest.state == "NeedsMachineAuth") return ipc::MeshState::NeedsApproval;
    if (digest.state == "Stopped") return ipc::MeshState::Stopped;
    return digest.is_ready() ? ipc::MeshState::Running : ipc::MeshState::Starting;
}

ipc::MeshLoginInfo view_of(const LoginReport::Any& report) {
    using enum ipc::MeshLoginState;
    if (const auto* ready = std::get_if<LoginReport::Ready>(&report)) return {Ready, ready->url};
    if (const auto* failed = std::get_if<LoginReport::Failed>(&report))
        return {Failed, {}, failed->error};
    return {std::holds_alternative<LoginReport::Fetching>(report) ? Fetching : Idle};
}

std::vector<IpNetwork> own_networks() {
    std::vector<IpNetwork> networks;
    for (const InterfaceAddress& own : interface_addresses())
        networks.push_back({own.ip, own.prefix_length});
    return networks;
}

// For what the node itself sends through the core: it must not end up in the tailnet again.
DialContext own_context(const std::weak_ptr<const RunningSnapshot>& running) {
    const auto holder = running.lock();
    const auto snapshot = holder ? holder->get() : nullptr;
    if (!snapshot) return {};
    DialContext context{snapshot->dial_services};
    // A newer profile may have no mesh, while this node still stops.
    const auto& own = snapshot->mesh_resolver;
    context.keep_out_of_mesh(own ? own : snapshot->resolver);
    return context;
}

}  // namespace

MeshSlot::MeshSlot(std::shared_ptr<SlotServices> services, SlotSettings settings,
                   std::shared_ptr<KnownSuffixes> known)
    : services_(std::move(services)),
      settings_(std::move(settings)),
      exit_node_(settings_.config.exit_node),
      known_(std::move(known)),
      tailnet_(std::make_shared<Tailnet>()) {}

MeshSlot::~MeshSlot() {
    if (node_) stop();
}

bool MeshSlot::is_for(const SlotSettings& wanted) const {
    SlotSettings now = settings_;
    now.config.exit_node = exit_node_;
    return wanted == settings_ || wanted == now;
}

void MeshSlot::changed() {
    changed_.wake_all();
    services_->status_changed.wake_all();
}

TailnetClaims MeshSlot::claims() const {
    TailnetClaims claims = before_;
    if (tailnet_->digest.is_ready())
        claims.tables.insert(claims.tables.begin(), {tailnet_, &tailnet_->tables});
    std::ranges::copy(known_->list(), std::back_inserter(claims.suffixes));
    claims.suffixes = normalize_suffixes(std::move(claims.suffixes));
    return claims;
}

void MeshSlot::start(OwnSocketSettings sockets) {
    if (is_retired_) return;
    if (node_) return node_->use(std::move(sockets));
    if (!is_awaited_) before_ = claims();
    tailnet_ = std::make_shared<Tailnet>();
    told_overlaps_.clear();
    traffic_.clear();
    failure_.clear();
    node_ = std::make_shared<Node>(services_->scope, weak_from_this());
    services_->scope.spawn_until_cancelled(
        holding(shared_from_this(), bring_up(node_, std::move(sockets))));
    changed();
}

std::string MeshSlot::start_parameters() const {
    const MeshConfig& config = settings_.config;
    return json::write(
        StartParameters{.hostname = config.hostname,
                        .auth_key = config.auth_key,
                        .control_url = config.control_url,
                        .state_dir = settings_.directory,
                        .ephemeral = config.ephemeral,
                        .accept_routes = config.accept_routes,
                        .exit_node = exit_node_,
                        .exit_node_allow_lan_access = config.exit_node_allow_lan_access,
                        .via = !config.dialer_proxy.empty(),
                        .extra_root_cas = settings_.certificates});
}

Task<> MeshSlot::bring_up(std::shared_ptr<Node> node, OwnSocketSettings sockets) {
    auto directory = co_await services_->directories.take(settings_.directory);
    if (node->is_stopped()) co_return;
    if (!directory) {
        log_error("[Tailscale] start aborted: previous node stop timed out for {}",
                  settings_.directory);
        co_return node_failed("tailscale previous node stop timed out");
    }
    const auto loaded = co_await run_blocking(services_->library);
    if (node->is_stopped()) co_return;
    Result<std::shared_ptr<LibraryNode>> started = fail(ErrorKind::Other);
    if (loaded) {
        const auto running = services_->running;
        const TaskScope& scope = services_->scope;
        auto via = std::make_shared<ViaService>(scope, (*loaded)->conn_ready,
                                                settings_.config.dialer_proxy,
                                                [running] { return own_context(running); });
        auto host = std::make_unique<NodeHost>(
            scope, node,
            [running] {
                const DialContext context = own_context(running);
                return context.services ? context.services->resolver : nullptr;
            },
            std::move(via), std::move(sockets));
        started = co_await run_blocking([library = *loaded, parameters = start_parameters(),
                                         host = std::move(host), directory = std::move(directory),
                                         &pool = scope.loop().runtime().blocking_pool()]() mutable {
            return LibraryNode::start(*library, parameters, std::move(host), std::move(directory),
                                      pool);
        });
    } else {
        started = fail(loaded.error());
    }
    if (node->is_stopped()) co_return;
    if (started) co_return node->run(std::move(*started));
    log_warning("[Tailscale] start failed: {}", started.error().text());
    node_failed(started.error().text());
}

void MeshSlot::stop() {
    is_awaited_ = false;
    failure_.clear();
    if (!node_) return;
    services_->directories.expect_end(settings_.directory);
    std::exchange(node_, nullptr)->stop();
    changed();
}

void MeshSlot::retire() {
    stop();
    before_ = claims();
    is_retired_ = true;
    changed();
}

void MeshSlot::node_failed(std::string reason) {
    stop();
    failure_ = std::move(reason);
    changed();
    services_->failed();
}

void MeshSlot::node_changed() {
    if (node_->session() && tailnet_->digest.is_ready()) before_ = {};
    changed();
}

void MeshSlot::netmap_came(std::string text) {
    auto digest = json::read<Digest>(text);
    if (!digest)
        return log_warning("[Tailscale](TAILSCALE) bad netmap digest: {}", digest.error().text());
    set_tailnet(std::move(*digest));
    if (tailnet_->digest.is_ready())
        known_->replace(tailnet_->tables.suffixes(), services_->scope);
    else if (tailnet_->digest.is_out())
        known_->replace({}, services_->scope);
    node_changed();
}

void MeshSlot::set_tailnet(Digest digest) {
    TailnetTables tables(digest, own_networks());
    std::set<std::string> overlaps;
    for (const TailnetTables::Overlap& overlap : tables.overlaps()) {
        if (!told_overlaps_.contains(overlap.route))
            log_warning(
                "[Tailscale] the route {} is left out: it overlaps this device's own network {}",
                overlap.route, overlap.own_network);
        overlaps.insert(overlap.route);
    }
    told_overlaps_ = std::move(overlaps);
    tailnet_ = std::make_shared<Tailnet>(std::move(digest), std::move(tables));
}

void MeshSlot::link_changed() {
    if (!node_) return;
    node_->link_changed();
    if (!tailnet_->digest.is_ready()) return;
    set_tailnet(tailnet_->digest);
    changed();
}

bool MeshSlot::needs_login() const {
    return (node_ && node_->login()) || tailnet_->digest.state == "NeedsLogin";
}

// Names stay the tailnet's while it can't answer: nobody else may hear of them.
NameClaim MeshSlot::claim_state(std::string_view host) const {
    const std::string name = normalize_domain_name(host);
    if (!is_retired_ && tailnet_->tables.has_name(name)) return NameClaim::Claimed;
    if (before_.has_name(name)) return is_settling() ? NameClaim::Withdrawn : NameClaim::Claimed;
    if (is_under(name, known_->list()))
        return node_ || is_awaited_ ? NameClaim::Pending : NameClaim::Claimed;
    return NameClaim::NotClaimed;
}

Task<> MeshSlot::claims_changed() {
    co_await changed_.wait();
}

std::optional<std::string> MeshSlot::peer_for_address(const IpAddress& ip) const {
    if (const auto* peer = tailnet_->tables.peer_of(ip)) return *peer;
    for (const auto& tables : before_.tables)
        if (const auto* peer = tables->peer_of(ip)) return *peer;
    return {};
}

std::optional<std::string> MeshSlot::peer_for_network(const IpAddress& ip) const {
    if (const auto* peer = tailnet_->tables.router_of(ip)) return *peer;
    for (const auto& tables : before_.tables)
        if (const auto* peer = tables->router_of(ip)) return *peer;
    return {};
}

std::vector<std::string> MeshSlot::search_names(std::string_view name) const {
    return tailnet_->tables.search_names(name);
}

Task<Result<std::vector<uint8_t>>> MeshSlot::query(std::string name, std::vector<uint8_t> message) {
    const auto deadline = Clock::now() + kNameLimit;
    const auto self = shared_from_this();
    CO_TRY(co_await session(deadline));
    if (!tailnet_->tables.has_name(normalize_domain_name(name)))
        co_return fail(ErrorKind::NotConnected, "tailnet name is currently unavailable");
    const auto node = node_;
    const auto answer = CO_TRY(co_await node->query_dns(std::move(message), deadline));
    co_return std::vector<uint8_t>(answer.begin(), answer.end());
}

MeshSlot::Way MeshSlot::way_to(const IpAddress& ip) const {
    if (!is_retired_ && tailnet_->tables.peer_of(ip)) return Way::Inside;
    if (peer_for_address(ip)) return is_settling() ? Way::Settling : Way::Withdrawn;
    if (is_service(ip)) return Way::Service;
    return tailnet_->digest.exit_node.empty() ? Way::Outside : Way::ExitNode;
}

// Why nothing can be sent, now or later.
std::optional<Error> MeshSlot::refusal() const {
    if (is_retired_)
        return Error(ErrorKind::NotConnected, "tailscale mesh generation was replaced");
    if (!failure_.empty()) return Error(ErrorKind::Other, failure_);
    if (!node_ && !is_awaited_)
        return Error(ErrorKind::NotConnected, "tailscale mesh is not running");
    if (!node_ || !node_->login()) return {};
    std::string reason;
    if (const auto* ready = std::get_if<LoginReport::Ready>(&*node_->login()))
        reason = "visit " + ready->url;
    else if (const auto* failed = std::get_if<LoginReport::Failed>(&*node_->login()))
        reason = failed->error;
    else
        return {};
    return Error(ErrorKind::PermissionDenied, "tailscale node needs login: " + reason);
}

Error MeshSlot::not_running_yet() const {
    std::string text = "tailscale node is not running yet";
    if (node_ && !node_->trouble().empty()) text += ": " + node_->trouble();
    return {ErrorKind::TimedOut, std::move(text)};
}

Task<Result<std::shared_ptr<VpnSession>>> MeshSlot::session(Clock::time_point deadline) {
    const auto self = shared_from_this();
    for (;;) {
        if (auto refused = refusal()) co_return fail(std::move(*refused));
        if (node_ && node_->session()) co_return node_->session();
        if (!co_await timeout(deadline - Clock::now(), claims_changed()))
            co_return fail(not_running_yet());
    }
}

Result<std::shared_ptr<Node>> MeshSlot::running_node() const {
    if (node_ && !node_->login() && tailnet_->digest.is_ready()) return node_;
    const Error not_running(ErrorKind::NotConnected, "tailscale mesh is not running");
    return fail(node_ ? not_running : refusal().value_or(not_running));
}

ipc::MeshPeer MeshSlot::view_of(const Peer& peer) const {
    ipc::MeshPeer view{.id = peer.id,
                       .name = peer.name,
                       .dns_name = peer.dns_name,
                       .os = peer.os,
                       .online = peer.online,
                       .exit_option = peer.exit_option,
                       .last_seen = milliseconds_at(peer.last_seen),
                       .key_expiry = milliseconds_at(peer.key_expiry),
                       .routes = peer.routes};
    for (const IpAddress& ip : peer.addrs)
        view.addrs.push_back(ip.text());
    if (const auto found = traffic_.find(peer.id); found != traffic_.end()) {
        view.rx = found->second.rx;
        view.tx = found->second.tx;
    }
    return view;
}

ipc::MeshInfo MeshSlot::status() {
    if (!node_) return {.state = ipc::MeshState::Stopped, .error = failure_};
    const Digest& digest = tailnet_->digest;
    ipc::MeshInfo info{
        .state = state_of(digest), .name = digest.tailnet, .exit_node = digest.exit_node};
    if (node_->login()) info.login = mesh::view_of(*node_->login());
    if (digest.self) info.own = view_of(*digest.self);
    for (const Peer& peer : digest.peers)
        info.peers.push_back(view_of(peer));
    if (info.state == ipc::MeshState::Running && !info.peers.empty() && !is_counting_)
        is_counting_ = services_->scope.spawn_until_cancelled(
            holding(shared_from_this(), refresh_traffic(node_)));
    return info;
}

// Whoever asks for the status next sees the numbers.
Task<> MeshSlot::refresh_traffic(std::shared_ptr<Node> node) {
    const auto text = json::write(
        Request{.op = "traffic", .timeout_ms = std::chrono::milliseconds(kRequestLimit).count()});
    const auto answer = co_await node->request(text, Clock::now() + kRequestLimit);
    is_counting_ = false;
    if (node != node_) co_return;
    traffic_.clear();
    const auto counted = answer ? json::read<std::vector<Traffic>>(*answer)
                                : Result<std::vector<Traffic>>(fail(answer.error()));
    if (counted)
        for (const Traffic& one : *counted)
            traffic_[one.id] = one;
}

Task<Result<>> MeshSlot::log_in() {
    const auto node = node_;
    if (!node)
        co_return fail(
            refusal().value_or(Error(ErrorKind::NotConnected, "tailscale mesh is not running")));
    if (!needs_login())
        co_return fail(ErrorKind::NotConnected, "tailscale mesh does not need a login");
    CO_TRY(co_await node->request(json::write(Request{"login"}), Clock::now() + kRequestLimit));
    co_return Result<>{};
}

Task<Result<>> MeshSlot::log_out() {
    const auto node = CO_TRY(running_node());
    CO_TRY(co_await node->request(json::write(Request{"logout"}), Clock::now() + kRequestLimit));
    co_return Result<>{};
}

Task<Result<>> MeshSlot::choose_exit_node(std::string name) {
    return run_to_end(shared_from_this(), services_->scope, change_exit_node(std::move(name)));
}

Task<Result<>> MeshSlot::change_exit_node(std::string name) {
    const auto turn = co_await exit_node_changes_.lock();
    const auto node = CO_TRY(running_node());
    name = trim(name);
    CO_TRY(co_await node->request(json::write(Request{.op = "set_exit_node", .exit_node = name}),
                                  Clock::now() + kRequestLimit));
    if (node == node_) exit_node_ = std::move(name);
    changed();
    co_return Result<>{};
}

Task<Result<PingReply>> MeshSlot::ping(IpAddress ip, Clock::time_point deadline) {
    const auto node = CO_TRY(running_node());
    const auto left =
        std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock::now()).count();
    const auto text = json::write(
        Request{.op = "ping", .addr = ip.text(), .timeout_ms = std::max<int64_t>(left, 1)});
    const auto answer = CO_TRY(co_await node->request(text, deadline));
    const auto reply = CO_TRY(json::read<PingReply>(answer));
    if (!(reply.latency_ms >= 0 && reply.latency_ms < 1e15))
        co_return fail(ErrorKind::InvalidData, "the latency is not a length of time");
    co_return reply;
}

}  // namespace torvale::mesh
