#include "profile/settings_overlay.h"

#include "options/section_reader.h"
#include "profile/option_result.h"
#include "profile/raw_profile.h"
#include "yaml/emitter.h"
#include "yaml/json.h"

namespace torvale {
namespace {

// A document's rules, whichever way it holds them. Null: it has none.
YamlValue take_rules(YamlDocument& document) {
    if (document.rules) {
        YamlSequence rules;
        for (size_t i = 0; i < document.rules->size(); ++i)
            rules.emplace_back((*document.rules)[i]);
        document.rules.reset();
        return rules;
    }
    return document.root.take("rules").value_or(YamlValue());
}

bool is_nothing(const YamlValue& rules) {
    return rules.is_null() || (rules.sequence() && rules.sequence()->empty());
}

// A merged profile must not hold what no profile may.
YamlValue check_rules(YamlValue rules) {
    if (!rules.sequence()) return rules;
    YamlSequence texts;
    for (std::string& rule : read_text_list(rules, "rules"))
        texts.emplace_back(std::move(rule));
    return texts;
}

YamlValue join_rules(const YamlValue& first, const YamlValue& second) {
    if (is_nothing(first)) return second;
    if (is_nothing(second)) return first;
    if (!first.sequence() || !second.sequence()) throw OptionError("rules must be a list");
    YamlSequence rules = *first.sequence();
    rules.insert(rules.end(), second.sequence()->begin(), second.sequence()->end());
    return rules;
}

YamlDocument merge(YamlDocument profile, YamlDocument overlay) {
    auto move_key = [&](std::string key, std::vector<uint32_t> YamlLines::* lines) {
        auto value = profile.root.take(key);
        if (!value) return;
        overlay.root.set(std::move(key), std::move(*value));
        if (lines) overlay.lines.*lines = std::move(profile.lines.*lines);
    };
    move_key("proxies", &YamlLines::proxies);
    move_key("proxy-groups", &YamlLines::proxy_groups);
    move_key("sub-rules", nullptr);

    const YamlValue first = check_rules(take_rules(overlay));
    overlay.root.set("rules", join_rules(first, take_rules(profile)));
    std::vector<uint32_t>& lines = overlay.lines.rules;
    lines.insert(lines.end(), profile.lines.rules.begin(), profile.lines.rules.end());
    return overlay;
}

// Callers write JSON, whose escapes and long keys YAML readers don't all take.
Result<YamlDocument> load_overlay(std::string_view text) {
    auto read = load_yaml_file(text);
    if (read || read.error().text().contains("mapping key already defined")) return read;
    const auto json = from_json(text);
    if (!json || !json->mapping()) return read;
    return load_yaml_file(write_yaml(*json->mapping()));
}

}  // namespace

Result<YamlDocument> merge_settings_overlay(std::string_view profile, std::string_view overlay) {
    YamlDocument profile_document = TRY(load_profile_document(profile));
    YamlDocument overlay_document = TRY(load_overlay(overlay));
    return catch_option_error(
        [&] { return merge(std::move(profile_document), std::move(overlay_document)); });
}

}  // namespace torvale
