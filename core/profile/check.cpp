#include "profile/check.h"

#include <fmt/format.h>

#include "base/text.h"
#include "json/writer.h"
#include "providers/geo_updater.h"
#include "providers/provider_content.h"
#include "providers/rule_set_loader.h"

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
    const GeoUrls& urls = profile.general.geo_urls;
    for (const auto& [kind, rule] : needed_databases(profile)) {
        if (!(urls.*url_of(kind)).empty()) continue;
        warnings.push_back({.code = "geo_database_without_url",
                            .path = "geox-url",
                            .message = fmt::format("[{}] needs the database {}: unless it is in "
                                                   "the home folder, name its URL as geox-url.{}",
                                                   rule, label_of(kind), to_lower(name_of(kind)))});
    }
}

// Files of providers that the core refuses with its usual home.
void warn_of_files(const Profile& profile, const std::string& usual_home,
                   std::vector<ProfileWarning>& warnings) {
    const auto home = Home::open(usual_home);
    if (!home) return;
    const auto look_at = [&](const char* section, const auto& providers) {
        for (const auto& provider : providers)
            if (const auto file = file_of(provider, **home); !file)
                warnings.push_back(
                    {.code = "provider_file_refused",
                     .path = fmt::format("{}.{}", section, provider.name),
                     .message = fmt::format("`run` refuses it where its home is {}: {}", usual_home,
                                            file.error().text())});
    };
    look_at("proxy-providers", profile.proxy_providers);
    look_at("rule-providers", profile.rule_providers);
}

}  // namespace

std::map<GeoKind, std::string> needed_databases(const Profile& profile) {
    std::map<GeoKind, std::string> needed;
    const auto look_at = [&](const RuleLine& rule) {
        for_each_term(rule.term, [&](const RuleTerm& term) {
            if (const auto kind = database_of(term)) needed.emplace(*kind, rule.text);
        });
    };
    for (size_t i = 0; i < profile.rules.rules.size(); ++i)
        if (const auto rule = parse_rule_line(profile.rules.rules[i])) look_at(*rule);
    for (const SubRuleList& list : profile.rules.sub_rules)
        std::ranges::for_each(list.rules, look_at);
    return needed;
}

CheckReport check_profile(const std::string& path, ProfileTarget target,
                          const std::string& usual_home) {
    auto profile = load_profile_file(nullptr, path, target);
    CheckReport report{.is_good = profile.has_value()};
    json::Writer writer(report.json);
    writer.begin_object();
    if (profile) {
        warn_of_databases(*profile, profile->warnings);
        if (target == ProfileTarget::Desktop && !usual_home.empty())
            warn_of_files(*profile, usual_home, profile->warnings);
        writer.key("warnings");
        writer.begin_array();
        for (const ProfileWarning& warning : profile->warnings)
            write(writer, warning);
        writer.end_array();
    } else {
        writer.key("error");
        writer.string(profile.error().text());
    }
    writer.end_object();
    report.json = escape_late_controls(report.json);
    return report;
}

}  // namespace torvale
