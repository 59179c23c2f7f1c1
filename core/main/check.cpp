#include "main/check.h"

#include <fmt/format.h>

#include <map>

#include "async/runtime.h"
#include "async/task_scope.h"
#include "base/text.h"
#include "camouflage/client.h"
#include "controller/controller.h"
#include "dns/listener.h"
#include "engine/listener_service.h"
#include "geo/geo_databases.h"
#include "http/url.h"
#include "json/writer.h"
#include "options/notes.h"
#include "profile/profile.h"
#include "providers/geo_updater.h"
#include "proxy/catalogue/build_node.h"
#include "tls/trust_store.h"
#include "tun/tun.h"

namespace torvale {
namespace {

void write(json::Writer& writer, const ProfileWarning& warning) {
    auto member = [&](std::string_view key, std::string_view text) {
        writer.key(key);
        writer.string(text);
    };
    writer.begin_object();
    member("level", warning.level == ProfileWarning::Level::Warning ? "warning" : "info");
    member("code", warning.code);
    member("path", warning.path);
    member("message", warning.message);
    if (warning.key) member("key", *warning.key);
    if (warning.subject) {
        writer.key("subject");
        writer.begin_object();
        member("kind",
               warning.subject->kind == WarningSubject::Kind::Listener ? "listener" : "node");
        member("name", warning.subject->name);
        writer.end_object();
    }
    writer.end_object();
}

// The control characters that JSON takes as they are would command the terminal that shows them.
std::string escape_late_controls(std::string_view json) {
    std::string safe;
    for (size_t i = 0; i < json.size(); ++i) {
        const bool is_pair = json.substr(i).starts_with('\xC2') && uint8_t(json[i + 1]) < 0xA0;
        if (is_pair) ++i;
        if (is_pair || json[i] == '\x7F')
            safe += fmt::format("\\u{:04x}", uint8_t(json[i]));
        else
            safe += json[i];
    }
    return safe;
}

std::optional<GeoKind> database_of(const RuleTerm& term) {
    switch (term.type) {
        case RuleType::GeoIp:
        case RuleType::SrcGeoIp:
            if (is_one_of(to_lower(term.payload), {"lan", "!lan"})) return {};  // known without one
            return GeoKind::Country;
        case RuleType::IpAsn:
        case RuleType::SrcIpAsn:
            return GeoKind::Asn;
        case RuleType::GeoSite:
            return GeoKind::GeoSite;
        default:
            return {};
    }
}

// Databases that rules need and the core couldn't download: it only starts where they are in the
// home folder.
void warn_of_databases(const Profile& profile, std::vector<ProfileWarning>& warnings) {
    std::map<GeoKind, std::string> needed;  // by which rule first
    const auto look_at = [&](const RuleLine& rule) {
        for_each_term(rule.term, [&](const RuleTerm& term) {
            if (const auto kind = database_of(term)) needed.emplace(*kind, rule.text);
        });
    };
    for (size_t i = 0; i < profile.rules.rules.size(); ++i)
        if (const auto rule = parse_rule_line(profile.rules.rules[i])) look_at(*rule);
    for (const SubRuleList& list : profile.rules.sub_rules)
        std::ranges::for_each(list.rules, look_at);
    const GeoUrls& urls = profile.general.geo_urls;
    for (const auto& [kind, rule] : needed) {
        if (!(urls.*url_of(kind)).empty()) continue;
        warnings.push_back({.code = "geo_database_without_url",
                            .path = "geox-url",
                            .message = fmt::format("[{}] needs the database {}: unless it is in "
                                                   "the home folder, name its URL as geox-url.{}",
                                                   rule, label_of(kind), to_lower(name_of(kind)))});
    }
}

// Files that a profile names lie in the core's home, which isn't known here.
bool depends_on_home(const Error& error) {
    return error.kind == ErrorKind::NotFound;
}

void warn_of_nodes(const Profile& profile, const NodeSupplies& supplies,
                   std::vector<ProfileWarning>& warnings) {
    for (const NodeConfig& node : profile.nodes.accepted)
        if (const auto built = build_node(node, supplies);
            !built && !depends_on_home(built.error()))
            warnings.push_back(
                warn_set_aside(node.name, "proxies." + node.name, built.error().text()));
}

void warn_of_listeners(const ListenerPlan& plan, std::vector<ProfileWarning>& warnings) {
    for (const auto& [id, text, address, error] : plan.faults) {
        if (depends_on_home(error)) continue;
        constexpr const char* kCode = "listener_skipped";
        if (id.origin == ListenerId::Origin::Profile)
            warnings.push_back(warn_about(
                {WarningSubject::Kind::Listener, id.name},
                {.code = kCode, .path = "listeners." + id.name, .message = error.text()}));
        else
            warnings.push_back(
                {.code = kCode, .path = "bind-address", .message = text + ": " + error.text()});
    }
}

void warn_of_settings(const Profile& profile, std::vector<ProfileWarning>& warnings) {
    const auto look_at = [&](bool is_used, std::string path, const auto& checked) {
        if (is_used && !checked)
            warnings.push_back({.code = std::string(kNotApplied),
                                .path = std::move(path),
                                .message = checked.error().text()});
    };
    const auto look_at_urls = [&](const std::string& section, const auto& providers) {
        for (const auto& provider : providers)
            if (const auto* fetch = std::get_if<ProviderFetch>(&provider.source))
                look_at(true, section + brief_name(provider.name) + ".url",
                        http::Url::parse(fetch->url));
    };
    const std::string& listen = profile.dns.listen;
    const std::string& controller = profile.general.controller.address;
    look_at(profile.dns.enable && !listen.empty(), "dns.listen", DnsListener::read_address(listen));
    look_at(!controller.empty(), "external-controller", read_controller_address(controller));
    look_at(profile.tun.enable, "tun", check_tun(profile.tun));
    for (const std::string& certificate : profile.custom_certificates)
        look_at(true, "tls", TrustStore::of_alone(certificate));
    look_at_urls("proxy-providers.", profile.proxy_providers);
    look_at_urls("rule-providers.", profile.rule_providers);
}

Task<> warn_of_start(std::shared_ptr<Profile> profile, std::vector<ProfileWarning>* warnings) {
    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    const auto trust = TrustStore::with(profile->custom_certificates);
    const auto tls = with_camouflage(make_tls_connectors(trust, nullptr), trust, scope);
    warn_of_nodes(*profile, {.scope = scope, .tls = tls}, *warnings);
    const auto settings = std::make_shared<AppliedSettings>(settings_of(profile.get(), nullptr));
    ListenerService listeners(scope, nullptr, nullptr);
    warn_of_listeners(
        co_await listeners.plan({.profile = profile, .tls = tls, .settings = settings}), *warnings);
    warn_of_settings(*profile, *warnings);
    scope.token().cancel();
}

}  // namespace

Task<CheckReport> check_profile(std::string path, ProfileTarget target) {
    auto read = co_await run_blocking(
        [path = std::move(path), target] { return load_profile_file(nullptr, path, target); });
    CheckReport report{.is_good = read.has_value()};
    json::Writer writer(report.json);
    writer.begin_object();
    if (read) {
        const auto profile = std::make_shared<Profile>(*std::move(read));
        std::vector<ProfileWarning> warnings = std::exchange(profile->warnings, {});
        warn_of_databases(*profile, warnings);
        co_await warn_of_start(profile, &warnings);
        writer.key("warnings");
        writer.begin_array();
        for (const ProfileWarning& warning : warnings)
            write(writer, warning);
        writer.end_array();
    } else {
        writer.key("error");
        writer.string(read.error().text());
    }
    writer.end_object();
    report.json = escape_late_controls(report.json);
    co_return report;
}

}  // namespace torvale
