#include <fmt/format.h>

#include "base/host_port.h"
#include "base/text.h"
#include "dial/mesh_route_view.h"
#include "options/section_reader.h"
#include "profile/defaults.h"
#include "profile/sections.h"

namespace torvale {
namespace {

// An http or https address with a host and no login.
bool is_web_address(std::string_view text) {
    constexpr std::string_view kAllowed =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~:/?#[]@!$&'()*+,;=%";
    auto parts = split_once(text, "://");
    if (!parts || text.find_first_not_of(kAllowed) != text.npos) return false;
    if (!equal_ignoring_case(parts->first, "http") && !equal_ignoring_case(parts->first, "https"))
        return false;

    const std::string_view server = parts->second.substr(0, parts->second.find_first_of("/?#"));
    const std::string server_with_port = fmt::format("{}:0", server);
    auto address = parse_host_port(server);
    if (!address) address = parse_host_port(server_with_port);
    if (!address || address->host.empty()) return false;
    if (server.starts_with('['))
        return IpAddress::parse(address->host) && address->host.contains(':');
    return address->host.find_first_of("[]@") == text.npos;
}

void check_control_url(std::string_view url) {
    if (url.empty() || is_web_address(url)) return;
    if (url.find("://") == url.npos || url.starts_with("://"))
        throw OptionError("'mesh.tailscale.control-url' is missing the http:// or https:// prefix");
    throw OptionError("'mesh.tailscale.control-url' must be an http or https URL, got " +
                      quote(url));
}

}  // namespace

NtpConfig read_ntp_section(const YamlMapping& ntp, std::vector<OptionNote>& notes) {
    SectionReader reader(ntp, notes, "ntp");
    auto standard = [](std::string_view key) {
        return *to_integer(*default_section("ntp").find(key));
    };
    NtpConfig config;
    config.enable = reader.flag("enable");
    config.server = reader.text("server");
    config.port = reader.lenient_number("port", static_cast<uint16_t>(standard("port")));
    config.interval =
        reader.lenient_number("interval", static_cast<uint32_t>(standard("interval")));
    config.dialer_proxy = reader.text("dialer-proxy");
    config.write_to_system = reader.flag("write-to-system");
    return config;
}

GeoUrls read_geo_urls(const YamlMapping& geox_url) {
    std::vector<OptionNote> notes;
    SectionReader reader(geox_url, notes, "geox-url");
    GeoUrls urls;
    urls.mmdb = reader.text("mmdb");
    urls.asn = reader.text("asn");
    urls.geosite = reader.text("geosite");
    return urls;
}

std::optional<MeshConfig> read_mesh_section(const YamlMapping& mesh) {
    std::vector<OptionNote> notes;
    auto reader = SectionReader(mesh, notes, "mesh").section("tailscale");
    if (!reader) return {};
    const bool enable = reader->flag("enable");
    MeshConfig config;
    config.hostname = reader->text("hostname");
    config.auth_key = reader->text("auth-key");
    config.control_url = reader->text("control-url");
    config.state_dir = reader->text("state-dir");
    config.ephemeral = reader->flag("ephemeral");
    config.accept_routes = reader->flag("accept-routes");
    config.exit_node = trim(reader->text("exit-node"));
    config.exit_node_allow_lan_access = reader->flag("exit-node-allow-lan-access");
    config.dialer_proxy = reader->text("dialer-proxy");
    config.interface_name = reader->text("interface-name");
    config.routing_mark = reader->number<int64_t>("routing-mark");
    check_control_url(config.control_url);
    if (config.dialer_proxy == kMeshOutbound)
        throw OptionError(
            "'mesh.tailscale.dialer-proxy' cannot be TAILSCALE: the tailnet cannot carry itself");
    if (!enable) return {};
    return config;
}

}  // namespace torvale
