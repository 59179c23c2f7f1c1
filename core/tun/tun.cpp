#include "tun/tun.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <utility>
#include <vector>

#include "async/race.h"
#include "base/text.h"
#include "log/log.h"
#include "tun/bypass.h"
#include "tun/capture.h"
#include "tun/packet_driver.h"

namespace torvale {
namespace {

constexpr uint32_t kUsualMtu = 9000;
constexpr uint32_t kLeastMtu = 576, kLeastMtuV6 = 1280;  // with less, the system has no IPv6 there

Error at_stage(const char* stage, const Error& error) {
    return error.while_doing(fmt::format("tun start failed at {}", stage));
}

// What the user can do about it.
Error with_advice(const Error& error, const char* module) {
    constexpr std::array kNoModule{ENOENT, ENODEV, EOPNOTSUPP, EPROTONOSUPPORT};
    std::string advice;
    if (error.kind == ErrorKind::PermissionDenied)
        advice = "the core needs the rights CAP_NET_ADMIN and CAP_NET_RAW, or to be run by root";
    if (std::ranges::find(kNoModule, error.os_code) != kNoModule.end())
        advice = fmt::format("the system's module for it isn't loaded: try modprobe {}", module);
    if (advice.empty()) return error;
    Error advised(error.kind, fmt::format("{} ({})", error.text(), advice));
    advised.os_code = error.os_code;
    return advised;
}

Result<std::vector<SocketAddress>> hijacked_dns(const TunOptions& options) {
    std::vector<SocketAddress> targets;
    for (const std::string& entry : options.config.dns_hijack)
        targets.push_back(TRY(parse_dns_hijack(entry)));
    for (const auto& own : {options.v4, options.v6})
        if (const auto next = own ? dns_address(*own) : std::nullopt)
            targets.push_back({*next, 53});
    return targets;
}

// What a device consists of, in the order in which it is made.
struct Parts {
    std::shared_ptr<PacketDriver> driver;
    Result<PacketFilter> guard;
    std::unique_ptr<Capture> capture;
    std::unique_ptr<Bypass> bypass;

    // Who is reset begins anew at once, which mustn't lead into a device that is about to go.
    ~Parts() {
        if (capture) capture->say_farewell();
        driver.reset();
    }
};

Task<Result<>> follow(Capture* capture, Bypass* bypass) {
    if (capture) co_await capture->follow_network();
    if (bypass) co_await bypass->follow_network();
    co_await sleep(std::chrono::years(1));
    co_return Result<>{};
}

Task<> run(std::unique_ptr<Parts> parts, std::function<void(Error)> failed) {
    const auto failure =
        co_await race(parts->driver->run(), follow(parts->capture.get(), parts->bypass.get()));
    parts.reset();
    failed(std::get<0>(failure).error());
}

}  // namespace

Task<Result<StartedTun>> start_tun(TunOptions options, TunServices services, TaskScope scope,
                                   std::function<void(Error)> failed,
                                   std::function<void(bool)> passed_by) {
    const TunConfig& config = options.config;
    auto hijacked = hijacked_dns(options);
    if (!hijacked) co_return fail(at_stage("dns-hijack rules", hijacked.error()));

    const uint32_t least = options.v6 ? kLeastMtuV6 : kLeastMtu;
    const uint32_t mtu = std::clamp(config.mtu ? config.mtu : kUsualMtu, least, 65'535u);
    auto device =
        TunDevice::open({config.device, mtu, config.gso.value_or(true), options.v4, options.v6});
    if (!device) co_return fail(at_stage("tun device", with_advice(device.error(), "tun")));
    if (!(*device)->has_ipv6()) options.v6.reset();
    const uint32_t interface = (*device)->interface();
    std::string text = (*device)->name();

    const auto congestion = netstack::find_congestion(config.congestion_controller);
    if (!congestion)
        log_warning("[TUN] congestion controller {} is not available, using CUBIC",
                    config.congestion_controller);
    PacketDriver::Settings settings{
        .stack = {.mtu = mtu,
                  .link = (*device)->abilities(),
                  .congestion = congestion.value_or(netstack::Congestion::Cubic)},
        .hijacked_dns = *hijacked,
        .forwards_pings = !config.disable_icmp_forwarding};
    std::string networks;
    for (const auto& own : {options.v4, options.v6}) {
        if (!own) continue;
        settings.own_networks.push_back(*own);
        networks += (networks.empty() ? "" : ", ") + own->text();
    }
    auto driver =
        std::make_shared<PacketDriver>(*std::move(device), std::move(settings), scope,
                                       std::move(services.tunnel), std::move(services.dns));
    auto guard = PacketFilter::open("quillmont-device-" + text, plan_guard(options, text));
    if (!guard)
        log_warning("[TUN] neighbours can send to the device's addresses: {}",
                    guard.error().text());
    std::unique_ptr<Capture> capture;
    if (config.auto_route) {
        auto started = co_await Capture::start(options, interface, *std::move(hijacked),
                                               std::move(services.marks), std::move(passed_by));
        if (!started) co_return fail(at_stage("routes", with_advice(started.error(), "nf_tables")));
        capture = *std::move(started);
    }
    std::unique_ptr<Bypass> bypass;
    if (!config.auto_route && config.auto_detect_interface) {
        auto started = co_await Bypass::start(text, std::move(services.marks));
        if (!started) co_return fail(at_stage("interface detection", started.error()));
        bypass = *std::move(started);
    }
    auto stats = [weak = std::weak_ptr(driver)]() -> std::optional<ipc::TunStats> {
        if (const auto running = weak.lock()) return running->stats();
        return {};
    };
    auto parts = std::make_unique<Parts>(std::move(driver), std::move(guard), std::move(capture),
                                         std::move(bypass));
    scope.spawn_until_cancelled(run(std::move(parts), std::move(failed)));
    co_return StartedTun{fmt::format("{} ({})", text, networks), std::move(stats)};
}

}  // namespace torvale
