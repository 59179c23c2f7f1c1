#include "tun/capture.h"

#include <linux/rtnetlink.h>
#include <net/if.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/sockaddr.h"
#include "log/log.h"
#include "platform/machine.h"

namespace torvale {
namespace {

// Tells whenever interfaces, addresses, routes or rules change.
Result<int> open_network_changes() {
    OwnedFd socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, NETLINK_ROUTE));
    sockaddr_nl address{};
    address.nl_family = AF_NETLINK;
    address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE |
                        RTMGRP_IPV6_ROUTE | RTMGRP_IPV4_RULE | 1 << (RTNLGRP_IPV6_RULE - 1);
    if (!socket || bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
        return fail_errno(errno);
    return socket.release();
}

Result<Surroundings> look_around(uint32_t device, const RoutingMarks& marks) {
    Surroundings around{TRY(read_own_networks(device)), {}, marks.all()};
    char name[IF_NAMESIZE]{};
    if_indextoname(device, name);
    for (const InterfaceAddress& own : interface_addresses())
        if (own.interface != name && !own.ip.is_loopback()) around.own_addresses.push_back(own.ip);
    return around;
}

// What is new comes first, so that nothing falls through between.
template <class T>
Result<> change_to(const std::vector<T>& wanted, std::vector<T> present, auto add, auto remove) {
    for (const T& item : wanted)
        if (std::erase(present, item) == 0) TRY(add(item));
    for (auto item = present.rbegin(); item != present.rend(); ++item)
        TRY(remove(*item));
    return {};
}

Result<> set_routes(const std::vector<LinkRoute>& wanted) {
    return change_to(
        wanted, TRY(read_table(kCaptureTable)),
        [](const LinkRoute& route) { return add_route(kCaptureTable, route); },
        [](const LinkRoute& route) { return remove_route(kCaptureTable, route); });
}

Result<> set_rules(const std::vector<RoutingRule>& wanted) {
    return change_to(wanted, TRY(read_rules(kFirstCaptureRule, kLastCaptureRule)), add_rule,
                     remove_rule);
}

Result<> clean_up() {
    TRY(set_rules({}));
    return set_routes({});
}

constexpr const char* kFilter = "quillmont";

}  // namespace

void Capture::remove_leftovers() {
    const auto rules = read_rules(kFirstCaptureRule, kLastCaptureRule);
    if (!rules || rules->empty()) return;
    // Whoever still uses them has the filter as well.
    const auto claim = PacketFilter::open(kFilter, {});
    if (claim) (void)clean_up();
}

Result<PacketFilter> Capture::hold_traffic(const RoutingMarks& marks) {
    return PacketFilter::open("quillmont-change", plan_hold(marks.all()));
}

Capture::Capture(TunOptions options, uint32_t device, std::shared_ptr<RoutingMarks> marks,
                 int changes)
    : options_(std::move(options)), device_(device), marks_(std::move(marks)), changes_(changes) {}

Result<std::unique_ptr<Capture>> Capture::start(TunOptions options, uint32_t device,
                                                std::vector<SocketAddress> hijacked_dns,
                                                std::shared_ptr<RoutingMarks> marks) {
    const int changes = TRY(open_network_changes());
    std::unique_ptr<Capture> capture(
        new Capture(std::move(options), device, std::move(marks), changes));
    auto filter = PacketFilter::open(
        "quillmont", plan_filter(capture->options_, device, hijacked_dns, capture->marks_->all()));
    if (!filter && filter.error().kind == ErrorKind::AlreadyExists)
        return fail(ErrorKind::AlreadyExists, "another core takes in the system's traffic");
    if (!filter) return fail(filter.error().while_doing("packet filter"));
    capture->filter_ = std::move(*filter);
    if (auto done = capture->refresh(); !done) return fail(done.error().while_doing("routes"));
    capture->marks_->watch([capture = capture.get()](uint32_t mark) { capture->pass(mark); });
    return capture;
}

Capture::~Capture() {
    if (!filter_) return;  // somebody else has
    marks_->watch(nullptr);
    if (auto done = clean_up(); !done)
        log_error("[TUN] route teardown failed: {}", done.error().text());
}

Result<> Capture::refresh() {
    const Surroundings around = TRY(look_around(device_, *marks_));
    TRY(set_routes(plan_routes(options_, device_, around)));
    return set_rules(plan_rules(options_, around));
}

void Capture::pass(uint32_t mark) {
    auto done = filter_->append(kOwnPackets, pass_own_mark(mark));
    if (done) done = refresh();
    if (!done) log_error("[TUN] let packets with mark {} pass: {}", mark, done.error().text());
}

Task<> Capture::follow_network() {
    for (;;) {
        uint8_t notices[8192];
        bool has_changed = false;
        while (recv(changes_.get(), notices, sizeof notices, 0) >= 0 || errno == ENOBUFS)
            has_changed = true;
        changes_.mark_drained();
        // An interface may go while its networks are being copied; the next notice follows then.
        if (has_changed)
            if (auto done = refresh(); !done)
                log_warning("[TUN] follow the network's changes: {}", done.error().text());
        co_await changes_.readable();
    }
}

}  // namespace torvale
