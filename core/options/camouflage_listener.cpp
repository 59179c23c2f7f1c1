#include "options/camouflage_listener.h"

#include <fmt/format.h>

#include "base/text.h"
#include "options/listener_users.h"
#include "options/reality_listener.h"

namespace torvale {
namespace {

using Handshake = ShadowTlsListener::Handshake;

Handshake read_handshake(SectionReader& reader) {
    Handshake handshake{reader.required_text("dest"), reader.text("proxy")};
    reader.finish();
    return handshake;
}

std::vector<std::pair<std::string, Handshake>> read_handshakes(SectionReader& reader) {
    std::vector<std::pair<std::string, Handshake>> handshakes;
    if (const YamlMapping* names = reader.mapping("handshake-for-server-name")) {
        SectionReader below = reader.inside(*names, reader.path_of("handshake-for-server-name"));
        for (const auto& [name, value] : *names) {
            std::string path = below.path_of(name);
            if (!value.mapping())
                throw OptionError(
                    fmt::format("'{}' expected a map, got '{}'", path, type_word(value)));
            SectionReader entry = reader.inside(*value.mapping(), std::move(path));
            handshakes.emplace_back(name, read_handshake(entry));
        }
    }
    return handshakes;
}

ShadowTlsListener::WildcardName parse_wildcard(std::string_view word) {
    using enum ShadowTlsListener::WildcardName;
    return word == "authed" ? Authenticated : word == "all" ? All : Off;
}

void check(const ShadowTlsListener& options) {
    const bool has_default = !options.handshake.cover.empty();
    if (options.version == 3 && options.users.empty())
        throw OptionRefusal("shadow-tls: at least one user is required");
    const bool needs_default =
        options.version != 3 || options.wildcard == ShadowTlsListener::WildcardName::Off;
    if (needs_default && !has_default)
        throw OptionRefusal("shadow-tls: missing default handshake information");
    for (const auto& [name, handshake] : options.by_server_name)
        if (name.empty() || handshake.cover.empty())
            throw OptionRefusal("shadow-tls: invalid handshake for server name " + quote(name));
}

}  // namespace

std::optional<JlsListener> read_jls_listener(SectionReader& node) {
    auto reader = node.section("jls-config");
    if (!reader) return {};
    const bool enabled = reader->flag("enable");
    JlsListener jls;
    jls.users = read_logins(*reader, Logins::Lenient);
    jls.server_name = reader->text("sni");
    const std::string cover = reader->text("dest");
    jls.alpn = reader->texts("alpn");
    jls.cover_proxy = reader->text("proxy");
    jls.rate_limit = reader->number<uint64_t>("rate-limit");
    if (!enabled) return {};

    if (jls.alpn.empty()) jls.alpn = {"h2", "http/1.1"};
    if (cover.empty()) throw OptionRefusal("jls: dest is required");
    auto site = parse_cover_site(cover);
    if (!site) throw OptionRefusal("jls: invalid dest address " + quote(cover));
    jls.cover = std::move(*site);
    if (jls.server_name.empty()) jls.server_name = jls.cover.host_text();
    check_logins(jls.users, "jls");
    return jls;
}

std::optional<ShadowTlsListener> read_shadow_tls_listener(SectionReader& node) {
    auto reader = node.section("shadow-tls");
    if (!reader) return {};
    reader->require("enable");
    const bool enabled = reader->flag("enable");
    const auto version = reader->lenient_number<int64_t>("version");
    ShadowTlsListener options;
    options.password = reader->text("password");
    reader->each_section("users", [&](SectionReader& user) {
        options.users.push_back({user.text("name"), user.text("password")});
    });
    if (auto handshake = reader->section("handshake"))
        options.handshake = read_handshake(*handshake);
    options.by_server_name = read_handshakes(*reader);
    options.is_strict = reader->flag("strict-mode");
    options.wildcard = parse_wildcard(reader->text("wildcard-sni"));
    reader->finish();
    if (!enabled) return {};

    if (version < 1 || version > 3)
        throw OptionRefusal(fmt::format("shadow-tls: unknown protocol version: {}", version));
    options.version = static_cast<uint8_t>(version);
    if (version == 1) options.by_server_name.clear();
    check(options);
    return options;
}

}  // namespace torvale
