#include "engine/tun_service.h"

#include <algorithm>
#include <utility>

#include "engine/service_fault.h"
#include "log/log.h"
#include "tun/capture.h"

namespace torvale {
namespace {

const IpNetwork kDeviceV6 = *IpNetwork::parse("fdfe:dcba:9876::1/126");

IpNetwork device_v4(const DnsConfig& dns) {
    constexpr uint8_t kPrefixLength = 30;
    const auto& fake = dns.fake_ip.range;
    return {fake ? fake->address : *IpAddress::parse("198.18.0.1"), kPrefixLength};
}

TunOptions options_for(const AppliedProfile& applied, const HostSettings& host) {
    TunOptions options{applied.profile->tun};
    options.only_this_machine = host.only_this_machine;
    const TunState& settings = applied.settings->tun;
    options.config.enable = settings.enable;
    options.config.device = settings.device;
    options.config.auto_route = settings.auto_route;

    const DnsConfig& dns = applied.profile->dns;
    options.v4 = device_v4(dns);
    if (applied.settings->general.ipv6) options.v6 = kDeviceV6;

    if (dns.enable && dns.mode == DnsConfig::Mode::FakeIp)
        for (const auto& range : {dns.fake_ip.range, dns.fake_ip.range6})
            if (range) options.fake_addresses.push_back(*range);
    // Where only some networks are wanted, those of the fake addresses are among them.
    auto& wanted = options.config.route_addresses;
    for (const IpNetwork& fake : options.fake_addresses)
        if (std::ranges::any_of(wanted, [&](const IpNetwork& network) {
                return network.address.family == fake.address.family;
            }))
            wanted.push_back(fake);
    return options;
}

}  // namespace

std::vector<IpAddress> addresses_of_device(const DnsConfig& dns) {
    std::vector<IpAddress> addresses;
    for (const IpNetwork& own : {device_v4(dns), kDeviceV6}) {
        addresses.push_back(own.address);
        addresses.push_back(*dns_address(own));
    }
    return addresses;
}

Task<> TunService::reconcile(AppliedProfile applied, HostSettings host) {
    if (!applied.settings->tun.enable) co_return co_await stop();
    TunOptions options = options_for(applied, host);
    if (running_ && !running_->token.is_cancelled() && running_->options == options) co_return;
    std::optional<PacketFilter> hold;
    if (running_ && running_->options.config.auto_route) {
        auto held = Capture::hold_traffic(*services_.marks);
        if (held)
            hold = std::move(*held);
        else
            log_warning("[TUN] hold the traffic for a moment: {}", held.error().text());
    }
    co_await stop();

    const Token token = scope_.token().child();
    const auto [scope, tasks] = scope_.nested(token);
    const auto fault = [name = options.config.device](const Error& error, const char* what) {
        return log_service_fault(ServiceFault::Service::Tun, "", name, error, what + error.text());
    };
    const auto failed = [=, this](const Error& error) {
        token.cancel();
        faults_ = {fault(error, "tun device read failed, the stack stops: ")};
        fault_came_();
    };
    const auto passed_by = [this, name = options.config.device](bool is_passed) {
        faults_.clear();
        if (is_passed)
            faults_ = {{.service = ServiceFault::Service::Tun,
                        .address = name,
                        .reason = ServiceFault::Reason::Other,
                        .message = std::string(ServiceFault::kPassedBy)}};
        fault_came_();
    };
    auto device = co_await start_tun(options, services_, scope, failed, passed_by);
    if (!device) {
        faults_ = {fault(device.error(), "Start TUN listening error: ")};
        token.cancel();
        co_return;
    }
    log_info("[TUN] Tun adapter listening at: {}", device->text);
    running_ = {std::move(options), token, tasks, std::move(device->stats)};
}

Task<> TunService::stop() {
    faults_.clear();
    if (!running_) co_return Capture::remove_leftovers();
    const Running stopped = *std::exchange(running_, std::nullopt);
    stopped.token.cancel();
    co_await stopped.tasks->close_and_wait();
}

}  // namespace torvale
