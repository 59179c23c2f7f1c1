#include "proxy/hysteria2/listener.h"

#include <algorithm>

#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "options/listener_users.h"

namespace torvale {
namespace {

HysteriaObfuscation read_obfuscation(SectionReader& reader) {
    using enum HysteriaObfuscation::Kind;
    HysteriaObfuscation obfuscation;
    const std::string kind = reader.text("obfs");
    if (kind.empty()) return obfuscation;
    if (kind != "salamander" && kind != "gecko") throw OptionRefusal("unknown obfs type: " + kind);
    obfuscation.password = reader.text("obfs-password");
    if (obfuscation.password.empty()) throw OptionRefusal("missing obfs password");
    obfuscation.kind = kind == "gecko" ? Gecko : Salamander;
    if (obfuscation.kind == Gecko) {
        obfuscation.min_packet_size = reader.lenient_number<uint64_t>("obfs-min-packet-size");
        obfuscation.max_packet_size = reader.lenient_number<uint64_t>("obfs-max-packet-size");
    }
    return obfuscation;
}

std::optional<HysteriaRealm> read_realm(SectionReader& reader) {
    auto block = reader.section("realm-opts");
    if (!block || !block->flag("enable")) return {};
    HysteriaRealm realm;
    realm.server_url = block->text("server-url");
    realm.id = block->text("realm-id");
    realm.stun_servers = block->limited_texts("stun-servers", kServersAsked);
    if (realm.server_url.empty()) throw OptionRefusal("realm-opts: server-url is required");
    if (realm.id.empty()) throw OptionRefusal("realm-opts: realm-id is required");
    if (realm.stun_servers.empty())
        throw OptionRefusal("realm-opts: at least one stun-server is required");
    realm.token = block->text("token");
    realm.tls = read_realm_tls(*block);
    realm.proxy = block->text("proxy");
    return realm;
}

// The path of a file URL without its scheme, as "//host/a%20b?c" or "/a%20b".
std::string read_folder(std::string_view rest) {
    if (rest.starts_with("//")) rest = rest.substr(std::min(rest.find('/', 2), rest.size()));
    if (!rest.starts_with('/')) return "";
    return percent_decode(rest.substr(0, rest.find_first_of("?#")));
}

bool names_site(std::string_view rest) {
    if (!rest.starts_with("//")) return false;
    const std::string_view site = rest.substr(2, rest.find_first_of("/?#", 2) - 2);
    return !site.empty() && std::ranges::all_of(rest, [](char c) { return c > ' ' && c < 0x7f; });
}

Masquerade parse_masquerade(std::string_view text) {
    if (text.empty()) return {};
    const auto parts = split_once(text, ":");
    const std::string scheme = parts ? to_lower(parts->first) : "";
    if (scheme == "file") {
        std::string path = read_folder(parts->second);
        if (!is_utf8(path)) throw OptionRefusal("parse masquerade URL");
        if (path.empty()) throw OptionRefusal("masquerade file URL names no directory");
        return MasqueradeFolder{std::move(path)};
    }
    if (scheme != "http" && scheme != "https") throw OptionRefusal("unknown masquerade URL scheme");
    if (!names_site(parts->second)) throw OptionRefusal("parse masquerade URL");
    return MasqueradeSite{std::string(text)};
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_hysteria2_listener(SectionReader& reader) {
    Hysteria2ListenerOptions options;
    options.obfuscation = read_obfuscation(reader);
    options.realm = read_realm(reader);
    options.masquerade = parse_masquerade(reader.text("masquerade"));
    options.tls = read_quic_listener_tls(reader);
    options.mux = read_listener_mux(reader);
    options.users = read_login_map(reader);
    check_passwords(options.users, "hysteria2");
    options.rates.up = parse_bandwidth(reader.text("up"));
    options.rates.down = parse_bandwidth(reader.text("down"));
    options.ignores_client_rates = reader.flag("ignore-client-bandwidth");
    options.alpn = reader.texts("alpn");
    options.udp_mtu = reader.lenient_number<uint32_t>("udp-mtu");
    options.congestion_window = reader.lenient_number<uint32_t>("cwnd", kFirstPackets);
    options.bbr_profile = reader.text("bbr-profile");
    options.windows = read_hysteria_windows(reader);
    return std::make_shared<Hysteria2ListenerOptions>(std::move(options));
}

}  // namespace torvale
