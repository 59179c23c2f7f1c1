#include "proxy/catalogue/read_listeners.h"

#include <fmt/format.h>

#include <set>

#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "options/bind_address.h"
#include "options/notes.h"
#include "options/privileged_ports.h"
#include "options/section_reader.h"
#include "proxy/catalogue/read_listener.h"
#include "proxy/catalogue/read_tunnel.h"
#include "proxy/shadowsocks/listener.h"
#include "proxy/tuic/listener.h"
#include "proxy/vmess/listener.h"

namespace torvale {
namespace {

using Warnings = std::vector<ProfileWarning>;

constexpr std::string_view kSkipped = "listener_skipped";

const YamlValue* find_given(const YamlMapping& root, std::string_view key) {
    const YamlValue* value = root.find(key);
    return value && !value->is_null() ? value : nullptr;
}

std::vector<const YamlMapping*> listener_entries(const YamlMapping& root) {
    std::vector<const YamlMapping*> entries;
    const YamlValue* list = find_given(root, "listeners");
    if (!list) return entries;
    if (!list->sequence())
        throw OptionError(
            "yaml: unmarshal errors: cannot unmarshal into []map[string]interface {} (listeners)");
    for (const YamlValue& entry : *list->sequence()) {
        if (!entry.mapping())
            throw OptionError(
                fmt::format("yaml: unmarshal errors: listeners[{}]: cannot unmarshal into "
                            "map[string]interface {{}}",
                            entries.size()));
        entries.push_back(entry.mapping());
    }
    return entries;
}

const YamlSequence& tunnel_entries(const YamlMapping& root) {
    static const YamlSequence kNone;
    const YamlValue* list = find_given(root, "tunnels");
    if (!list) return kNone;
    if (!list->sequence()) throw OptionError("yaml: unmarshal errors: tunnels is not a list");
    return *list->sequence();
}

void read_entries(const std::vector<const YamlMapping*>& entries, ProfileTarget target,
                  ProfileListeners& result, Warnings& warnings) {
    std::set<std::string> names;
    for (size_t i = 0; i < entries.size(); ++i) {
        const std::string path = fmt::format("listeners[{}]", i);
        auto [entry, notes] = with_prefix(fmt::format("listener {}: ", i),
                                          [&] { return read_listener(*entries[i]); });
        if (auto* refused = std::get_if<RefusedListener>(&entry)) {
            warnings.push_back(warn_about(
                {WarningSubject::Kind::Listener, refused->name},
                {.code = std::string(kSkipped), .path = path, .message = refused->reason}));
            result.skipped.push_back(std::move(refused->name));
            continue;
        }
        ListenerConfig& listener = std::get<ListenerConfig>(entry);
        if (!names.insert(listener.name).second)
            throw OptionError(fmt::format("listener {} is the duplicate name", listener.name));
        const WarningSubject subject{WarningSubject::Kind::Listener, listener.name};
        add_entry_notes(warnings, path, subject, notes);
        if (target == ProfileTarget::Android && remove_privileged_ports(listener.listen))
            warnings.push_back(warn_about(subject, warn_of_privileged_port(path, "port")));
        result.listeners.push_back(std::move(listener));
    }
}

std::vector<ListenPorts> parse_addresses(std::string_view text) {
    std::vector<ListenPorts> ports;
    for (std::string_view piece : Split(text, ',')) {
        auto address = parse_bind_address(trim(piece), IpAddress());
        if (!address) throw OptionError(fmt::format("invalid tunnel target or address {}", piece));
        ports.push_back({address->ip, address->port, address->port});
    }
    return ports;
}

// "any://user:password@127.0.0.1:1,[::1]:2/"
struct ListenerUrl {
    std::string user;
    std::string password;
    std::vector<ListenPorts> listen;
};

std::optional<ListenerUrl> parse_listener_url(std::string_view text) {
    const auto scheme = split_once(text, "://");
    const size_t at = scheme ? scheme->second.rfind('@') : text.npos;
    if (at == text.npos) return {};
    const auto login = split_once(scheme->second.substr(0, at), ":");
    if (!login) return {};
    auto user = percent_decode_strict(login->first);
    auto password = percent_decode_strict(login->second);
    if (!user || !password || !is_utf8(*user) || !is_utf8(*password) || password->empty())
        return {};
    std::string_view addresses = scheme->second.substr(at + 1);
    while (addresses.ends_with('/'))
        addresses.remove_suffix(1);
    try {
        return ListenerUrl{*user, *password, parse_addresses(addresses)};
    } catch (const OptionError&) {
        return {};
    }
}

std::shared_ptr<const ListenerOptions> make_shadowsocks_options(const ListenerUrl& url) {
    ShadowsocksListenerOptions options;
    options.cipher = url.user;
    options.password = url.password;
    return std::make_shared<ShadowsocksListenerOptions>(std::move(options));
}

std::shared_ptr<const ListenerOptions> make_vmess_options(const ListenerUrl& url) {
    VmessListenerOptions options;
    options.users = {{url.user, Uuid::from_user_text(url.password)}};
    return std::make_shared<VmessListenerOptions>(std::move(options));
}

// The listeners that a profile's root gives as one URL each.
void read_urls(const YamlMapping& root, ProfileListeners& result, Warnings& warnings) {
    constexpr struct {
        std::string_view key, name, type;
        std::shared_ptr<const ListenerOptions> (*make_options)(const ListenerUrl& url);
    } kForms[] = {
        {"ss-config", "DEFAULT-SHADOWSOCKS", "shadowsocks", make_shadowsocks_options},
        {"vmess-config", "DEFAULT-VMESS", "vmess", make_vmess_options},
    };
    for (const auto& form : kForms) {
        const YamlValue* value = root.find(form.key);
        if (!value || !value->text() || value->text()->empty()) continue;
        if (auto url = parse_listener_url(*value->text())) {
            result.listeners.push_back({.name = std::string(form.name),
                                        .type = std::string(form.type),
                                        .listen = url->listen,
                                        .options = form.make_options(*url)});
        } else {
            result.skipped.emplace_back(form.name);
            warnings.push_back({.code = std::string(kSkipped),
                                .path = std::string(form.name),
                                .message = "invalid listener url"});
        }
    }
}

void read_tuic_server(const YamlMapping& root, ProfileListeners& result, Warnings& warnings) {
    const YamlValue* value = root.find("tuic-server");
    if (!value || !value->mapping()) return;
    const std::string name = "DEFAULT-TUIC";
    std::vector<OptionNote> notes;
    SectionReader reader(*value->mapping(), notes, "tuic-server", KeySpelling::AnyCaseOrUnderscore);
    try {
        if (reader.flag("enable")) {
            ListenerConfig listener{.name = name, .type = "tuic"};
            listener.listen = parse_addresses(reader.text("listen"));
            listener.options = read_tuic_listener(reader);
            result.listeners.push_back(std::move(listener));
        }
    } catch (const OptionError& error) {
        result.skipped.emplace_back("tuic-server");
        warnings.push_back(
            {.code = std::string(kSkipped), .path = "tuic-server", .message = error.message});
    }
    for (const OptionNote& note : notes)
        add_entry_notes(warnings, note.path, {WarningSubject::Kind::Listener, name}, {note});
}

}  // namespace

ProfileListeners read_listeners(const YamlMapping& root, Warnings& warnings, ProfileTarget target) {
    ProfileListeners result;
    const auto entries = listener_entries(root);
    const YamlSequence& tunnels = tunnel_entries(root);
    read_entries(entries, target, result, warnings);
    read_urls(root, result, warnings);
    for (size_t i = 0; i < tunnels.size(); ++i)
        result.tunnels.push_back(
            with_prefix(fmt::format("tunnel {}: ", i), [&] { return read_tunnel(tunnels[i]); }));
    read_tuic_server(root, result, warnings);
    if (target == ProfileTarget::Android)
        for (ListenerConfig& listener : result.listeners)  // those of the short forms
            if (remove_privileged_ports(listener.listen))
                warnings.push_back(warn_of_privileged_port(listener.name, listener.name));
    return result;
}

}  // namespace torvale
