#include "profile/raw_profile.h"

#include <fmt/format.h>

#include <algorithm>

#include "crypto/age.h"
#include "options/section_reader.h"
#include "profile/defaults.h"
#include "profile/general_section.h"
#include "profile/key_table.h"
#include "profile/option_result.h"
#include "yaml/scalar.h"

namespace torvale {
namespace {

struct Section {
    std::string_view key;
    YamlMapping RawProfile::* member;
    bool checks_keys;
};

// In the order in which a profile is shown.
constexpr Section kSections[] = {
    {"dns", &RawProfile::dns, true},
    {"tun", &RawProfile::tun, true},
    {"sniffer", &RawProfile::sniffer, true},
    {"ntp", &RawProfile::ntp, true},
    {"geox-url", &RawProfile::geox_url, true},
    {"profile", &RawProfile::profile, true},
    {"experimental", &RawProfile::experimental, false},
    {"tls", &RawProfile::tls, false},
    {"mitm", &RawProfile::mitm, false},
};

std::string_view kind_of(const YamlValue& value) {
    constexpr std::string_view kWords[] = {"null",   "bool",   "number",   "number",
                                           "number", "string", "sequence", "map"};
    return kWords[value.content().index()];
}

[[noreturn]] void refuse(const YamlValue& value, std::string_view into) {
    throw OptionError(
        fmt::format("yaml: unmarshal errors: cannot unmarshal {} into {}", kind_of(value), into));
}

YamlMapping read_mapping(const YamlValue& value, std::string_view name) {
    if (value.is_null()) return {};
    if (!value.mapping()) refuse(value, name);
    return *value.mapping();
}

YamlSequence read_mapping_list(const YamlValue& value, std::string_view name,
                               const std::vector<uint32_t>& lines) {
    if (value.is_null()) return {};
    auto* items = value.sequence();
    if (!items) refuse(value, fmt::format("[]map[string]interface {{}} ({})", name));
    for (size_t i = 0; i < items->size(); ++i) {
        if ((*items)[i].mapping()) continue;
        throw OptionError(fmt::format("yaml: unmarshal errors: {}[{}]: cannot unmarshal {} into "
                                      "map[string]interface {{}}",
                                      name, i, kind_of((*items)[i])),
                          line_at(lines, i));
    }
    return *items;
}

YamlMapping read_named_mappings(const YamlValue& value, std::string_view name) {
    YamlMapping entries;
    for (const auto& [key, entry] : read_mapping(value, name)) {
        entries.add(key, with_prefix(fmt::format("{}[{}]: ", name, key),
                                     [&] { return read_mapping(entry, name); }));
    }
    return entries;
}

// Port numbers stand as texts beside port ranges.
void write_ports_as_texts(YamlMapping& sniffer) {
    const YamlValue* sniff = sniffer.find("sniff");
    if (!sniff || !sniff->mapping()) return;
    YamlMapping protocols = *sniff->mapping();
    for (const auto& [name, protocol] : *sniff->mapping()) {
        const YamlValue* ports = protocol.mapping() ? protocol.mapping()->find("ports") : nullptr;
        if (!ports || !ports->sequence()) continue;
        YamlSequence items = *ports->sequence();
        for (YamlValue& item : items)
            if (kind_of(item) == "number") item = *scalar_text(item);
        YamlMapping changed = *protocol.mapping();
        changed.set("ports", std::move(items));
        protocols.set(name, std::move(changed));
    }
    sniffer.set("sniff", std::move(protocols));
}

class Reader {
  public:
    explicit Reader(YamlDocument document) : document_(std::move(document)) {
        for (const Section& section : kSections)
            profile_.*section.member = default_section(section.key);
    }

    RawProfile run() {
        profile_.lines = std::move(document_.lines);
        if (document_.rules) profile_.rules = std::move(*document_.rules);
        const YamlMapping root = document_.anchors
                                     ? without_templates(document_.root, *document_.anchors)
                                     : std::move(document_.root);

        for (const auto& [key, value] : root)
            if (!read_section(key, value) && !read_list(key, value)) read_setting(key, value);

        profile_.general = merge_over_defaults(default_section("general"), settings_);
        with_prefix("yaml: unmarshal errors: ", [&] {
            std::vector<OptionNote> notes;  // the typed profile reports them
            read_general_section(profile_.general, notes);
        });
        return std::move(profile_);
    }

  private:
    bool read_section(const std::string& key, const YamlValue& value) {
        if (key == "hosts") {
            profile_.hosts = read_mapping(value, key);
            return true;
        }
        if (key == "mesh") {
            profile_.mesh = read_mapping(value, key);
            check_section_keys(profile_.warnings, key, profile_.mesh);
            return true;
        }
        auto section = std::ranges::find(kSections, key, &Section::key);
        if (section == std::end(kSections)) return false;

        const YamlMapping written = read_mapping(value, key);
        if (section->checks_keys) check_section_keys(profile_.warnings, key, written);
        profile_.*section->member = merge_over_defaults(default_section(key), written);
        if (key == "sniffer") write_ports_as_texts(profile_.sniffer);
        return true;
    }

    bool read_list(const std::string& key, const YamlValue& value) {
        if (key == "proxies") {
            profile_.proxies = read_mapping_list(value, key, profile_.lines.proxies);
        } else if (key == "proxy-groups") {
            profile_.proxy_groups = read_mapping_list(value, key, profile_.lines.proxy_groups);
        } else if (key == "proxy-providers") {
            profile_.proxy_providers = read_named_mappings(value, key);
        } else if (key == "rule-providers") {
            profile_.rule_providers = read_named_mappings(value, key);
        } else if (key == "rules") {
            profile_.rules = {};
            for (const std::string& rule : read_text_list(value, key))
                profile_.rules.add(rule);
        } else if (key == "sub-rules") {
            for (const auto& [name, rules] : read_mapping(value, key))
                profile_.sub_rules.emplace_back(
                    name, read_text_list(rules, fmt::format("sub-rules[{}]", name)));
        } else {
            return false;
        }
        return true;
    }

    void read_setting(const std::string& key, const YamlValue& value) {
        const auto key_class = check_key(profile_.warnings, "", key, value);
        const bool is_setting = key_class && *key_class != KeyClass::Unsupported;
        (is_setting ? settings_ : profile_.other).add(key, value);
    }

    YamlDocument document_;
    RawProfile profile_;
    YamlMapping settings_;
};

YamlValue texts(const auto& lines) {
    YamlSequence items;
    for (size_t i = 0; i < lines.size(); ++i)
        items.emplace_back(lines[i]);
    return items;
}

}  // namespace

std::vector<std::string> read_text_list(const YamlValue& value, std::string_view name) {
    if (value.is_null()) return {};
    auto* items = value.sequence();
    if (!items) refuse(value, fmt::format("[]string ({})", name));
    std::vector<std::string> texts;
    texts.reserve(items->size());
    for (const YamlValue& item : *items) {
        auto text = scalar_text(item);
        if (!text) refuse(item, fmt::format("string ({})", name));
        texts.push_back(std::move(*text));
    }
    return texts;
}

Result<YamlDocument> load_profile_document(std::string_view bytes) {
    if (!is_age_file(bytes)) return load_yaml_file(bytes);
    // There is no key to open it with, but damage deserves to be told apart.
    const Error error = decrypt_age_file(bytes, "").error().while_doing("decrypt config error");
    return fail(
        Error(ErrorKind::InvalidData, std::make_shared<TextFault>(error.text(), std::nullopt)));
}

Result<RawProfile> read_raw_profile(YamlDocument document) {
    return catch_option_error([&] { return Reader(std::move(document)).run(); });
}

Result<RawProfile> load_raw_profile(std::string_view bytes) {
    return read_raw_profile(TRY(load_profile_document(bytes)));
}

YamlMapping to_mapping(const RawProfile& profile, ProfileView view) {
    YamlMapping root = profile.general;
    auto set_or_null = [&](std::string key, auto value, bool is_there) {
        root.set(std::move(key), is_there ? YamlValue(std::move(value)) : YamlValue());
    };
    const bool full = view == ProfileView::Full;
    YamlMapping sub_rules;
    for (const auto& [name, rules] : profile.sub_rules)
        sub_rules.add(name, texts(rules));

    set_or_null("proxy-providers", profile.proxy_providers, !profile.proxy_providers.empty());
    set_or_null("rule-providers", profile.rule_providers, !profile.rule_providers.empty());
    set_or_null("sub-rules", std::move(sub_rules), full && !profile.sub_rules.empty());
    set_or_null("proxies", profile.proxies, full);
    set_or_null("proxy-groups", profile.proxy_groups, full);
    root.set("rules", full ? texts(profile.rules) : YamlValue());

    root.set("hosts", profile.hosts);
    for (const Section& section : kSections)
        root.set(std::string(section.key), profile.*section.member);
    if (!profile.mesh.empty()) root.set("mesh", profile.mesh);
    for (const auto& [key, value] : profile.other)
        root.set(key, value);
    return root;
}

}  // namespace torvale
