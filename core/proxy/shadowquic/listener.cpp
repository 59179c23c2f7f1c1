#include "proxy/shadowquic/listener.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/host_port.h"
#include "base/text.h"
#include "options/duration.h"
#include "options/listener_users.h"

namespace torvale {
namespace {

std::optional<ShadowQuicCover> read_cover(SectionReader& reader) {
    auto block = reader.section("jls-upstream");
    if (!block) return {};
    const std::string written = block->text("addr");
    const std::string_view address = trim(written);
    ShadowQuicCover cover;
    cover.server_name = trim(block->text("sni"));
    cover.proxy = block->text("proxy");
    cover.rate_limit = block->number<uint64_t>("rate-limit");
    if (address.empty()) return {};
    const auto parts = parse_host_port(address);
    if (!parts) throw OptionRefusal("shadowquic: invalid jls-upstream.addr " + quote(address));
    cover.address = Address::from_host_port(parts->host, parts->port);
    if (cover.server_name.empty() && cover.address.domain() && !parts->host.contains(':'))
        cover.server_name = parts->host;
    return cover;
}

void check_versions(SectionReader& reader) {
    const auto versions = reader.texts("quic-versions");
    bool has_first = versions.empty();
    for (const std::string& written : versions) {
        std::string version = to_lower(trim(written));
        std::ranges::replace(version, '_', '-');
        const bool is_first = is_one_of(version, {"1", "v1", "rfc9000", "rfc-9000"});
        if (!is_first && !is_one_of(version, {"2", "v2", "rfc9369", "rfc-9369"}))
            throw OptionError(
                fmt::format("shadowquic: unsupported quic-versions entry {} (only QUIC v1 is "
                            "supported)",
                            quote(written)));
        has_first |= is_first;
    }
    if (!has_first)
        throw OptionError(
            "shadowquic: quic-versions only supports QUIC v1 (v2-only is not supported)");
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_shadowquic_listener(SectionReader& reader) {
    ShadowQuicListenerOptions options;
    options.users = read_logins(reader, Logins::Lenient);
    auto cover = read_cover(reader);
    options.alpn = reader.texts("alpn");
    if (options.alpn.empty()) options.alpn = {"h3"};
    check_versions(reader);
    if (reader.flag("zero-rtt"))
        reader.not_applied("zero-rtt", "this core does not resume JLS sessions");
    options.congestion_controller = reader.text("congestion-controller");
    options.rates.up = parse_bandwidth(reader.text("up"));
    options.rates.down = parse_bandwidth(reader.text("down"));
    options.ignores_client_rates = reader.flag("ignore-client-bandwidth");
    options.max_idle_time =
        to_duration<std::chrono::milliseconds>(reader.lenient_number<uint64_t>("max-idle-time"));
    options.max_datagram_frame =
        reader.lenient_number<uint64_t>("max-datagram-frame-size", kDatagramFrame);
    options.stream_window = reader.lenient_number<uint64_t>("recv-window-conn", kReceiveWindow);
    options.connection_window = reader.lenient_number<uint64_t>("recv-window", kReceiveWindow);
    options.mtu_discovery = !reader.flag("disable-mtu-discovery");
    options.congestion_window = reader.lenient_number<uint32_t>("cwnd", kFirstPackets);
    options.bbr_profile = reader.text("bbr-profile");
    options.mux = read_listener_mux(reader);
    check_logins(options.users, "shadowquic");
    if (!cover) throw OptionRefusal("shadowquic: jls-upstream.addr is required");
    options.cover = std::move(*cover);
    return std::make_shared<ShadowQuicListenerOptions>(std::move(options));
}

}  // namespace torvale
