#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/number_ranges.h"
#include "base/text.h"
#include "base/unless_empty.h"
#include "options/patterns.h"
#include "options/section_reader.h"
#include "profile/groups.h"

namespace torvale {
namespace {

using Kind = GroupConfig::Kind;
using Strategy = GroupConfig::Strategy;

// Keys that some type of group reads, or that have their own notes.
constexpr std::string_view kKnownKeys[] = {"tolerance",
                                           "policy-priority",
                                           "default-selected",
                                           "strategy",
                                           "hash-key",
                                           "include-all-proxies",
                                           "include-all-providers",
                                           "uselightgbm",
                                           "collectdata",
                                           "sample-rate",
                                           "prefer-asn"};

std::vector<std::pair<std::string, int32_t>> read_positions(SectionReader& reader) {
    std::vector<std::pair<std::string, int32_t>> positions;
    const YamlMapping* entries = reader.mapping("use-position");
    if (!entries) return positions;
    for (const auto& [name, value] : *entries) {
        auto position = to_integer(value);
        if (!position || *position < INT32_MIN || *position > INT32_MAX)
            throw OptionError(fmt::format("use-position.{} is not an int", name));
        positions.emplace_back(name, static_cast<int32_t>(*position));
    }
    return positions;
}

// Whether an interval is written that isn't zero in so many digits.
bool has_own_interval(const YamlValue* written) {
    if (!written || written->is_null()) return false;
    if (auto* text = written->text()) {
        std::string_view digits = *text;
        if (digits.starts_with('+')) digits.remove_prefix(1);
        return digits.empty() || digits.find_first_not_of('0') != digits.npos;
    }
    return *written != YamlValue(0);
}

// Splits "pattern:factor" at the last colon that no backslash escapes.
std::optional<std::pair<std::string, std::string_view>> split_priority(std::string_view piece) {
    for (size_t colon = piece.rfind(':'); colon != piece.npos && colon > 0;
         colon = piece.rfind(':', colon - 1)) {
        size_t backslashes = 0;
        while (backslashes < colon && piece[colon - 1 - backslashes] == '\\')
            ++backslashes;
        if (backslashes % 2 != 0) continue;
        if (colon + 1 == piece.size()) return {};

        std::string pattern;
        const std::string_view escaped = trim(piece.substr(0, colon));
        for (size_t i = 0; i < escaped.size(); ++i) {
            if (escaped[i] == '\\' && i + 1 < escaped.size()) ++i;
            pattern += escaped[i];
        }
        return {{std::move(pattern), trim(piece.substr(colon + 1))}};
    }
    return {};
}

void read_priorities(SectionReader& reader, std::string_view text, GroupConfig& group) {
    auto skip = [&](std::string_view piece, std::string_view why) {
        reader.note(kNotApplied, "policy-priority", fmt::format("`{}` is skipped: {}", piece, why));
    };
    for (std::string_view piece : Split(text, ';')) {
        piece = trim(piece);
        if (piece.empty()) continue;
        auto parts = split_priority(piece);
        if (!parts) {
            skip(piece, "it must be `pattern:factor`");
            continue;
        }
        std::string_view number = parts->second;
        if (number.starts_with('+')) number.remove_prefix(1);
        double factor = 0;
        auto [end, error] = std::from_chars(number.begin(), number.end(), factor);
        if (error != std::errc{} || end != number.end() || !(factor > 0) || std::isinf(factor)) {
            skip(piece, "the factor must be a positive number");
            continue;
        }
        group.priorities.emplace_back(std::move(parts->first), factor);
    }
}

Strategy read_strategy(const std::string& word, const GroupConfig& group) {
    Strategy strategy = Strategy::ConsistentHashing;
    if (word == "round-robin") {
        strategy = Strategy::RoundRobin;
    } else if (word == "sticky-sessions") {
        strategy = Strategy::StickySessions;
    } else if (!word.empty() && word != "consistent-hashing") {
        throw OptionError("unsupported strategy: " + word);
    }
    if (strategy == Strategy::RoundRobin && !group.hash_key.empty())
        throw OptionError(group.name + ": unsupported hash-key: round-robin does not hash");
    if (!group.hash_key.empty() && group.hash_key != "in-user")
        throw OptionError("unsupported hash-key: " + group.hash_key);
    return strategy;
}

Kind read_kind(const std::string& type, const std::string& name) {
    if (type == "select") return Kind::Select;
    if (type == "url-test") return Kind::UrlTest;
    if (type == "fallback") return Kind::Fallback;
    if (type == "load-balance") return Kind::LoadBalance;
    if (type == "smart") return Kind::Smart;
    if (type == "relay")
        throw OptionError(fmt::format(
            "unsupported type: The group [{}] with relay type was removed, please using "
            "dialer-proxy instead",
            name));
    throw OptionError("unsupported type: " + type);
}

// The keys of one type. What is written in them is judged after all of them have been read.
void read_own_keys(SectionReader& reader, GroupConfig& group) {
    const std::string decoder = fmt::format("format error: {}: ", group.name);
    auto text = [&](std::string_view key) {
        return with_prefix(decoder, [&] { return reader.text(key); });
    };
    if (group.kind == Kind::Select) group.default_selected = text("default-selected");
    if (group.kind == Kind::UrlTest || group.kind == Kind::Smart)
        group.tolerance = with_prefix(decoder, [&] {
            return static_cast<uint16_t>(std::min(reader.number<uint32_t>("tolerance"), 65535u));
        });
    if (group.kind == Kind::LoadBalance) {
        const std::string strategy = text("strategy");
        group.hash_key = text("hash-key");
        group.strategy = read_strategy(strategy, group);
    }
    if (group.kind == Kind::Smart) {
        read_priorities(reader, text("policy-priority"), group);
        reader.not_applied_unless_false("uselightgbm", "this core does not use a LightGBM model");
        reader.not_applied_unless_false("collectdata", "this core does not collect training data");
        reader.not_applied_unless_false("sample-rate", "this core does not collect training data");
        reader.not_applied_unless_false("prefer-asn", "this core does not key nodes by ASN");
    }
}

// The keys that every type has, in the order in which their faults are reported.
void read_common_keys(SectionReader& reader, GroupConfig& group) {
    const bool include_all = reader.flag("include-all");
    group.use_position = read_positions(reader);
    if (const YamlValue* url = reader.find("url")) {
        if (url->sequence() || url->mapping()) reader.refuse_type("url", "string", *url);
        if (url->text()) group.url = unless_empty(*url->text());
    }
    group.proxies = reader.texts("proxies");
    group.use = reader.texts("use");
    group.interval = reader.number<uint32_t>("interval");
    group.has_own_interval = has_own_interval(reader.find("interval"));
    group.timeout = reader.number<uint32_t>("timeout");
    group.max_failed_times = reader.number<uint32_t>("max-failed-times");
    group.empty_fallback = reader.text("empty-fallback");
    group.lazy = reader.flag("lazy");
    group.disable_udp = reader.flag("disable-udp");
    group.filter = reader.text("filter");
    group.exclude_filter = reader.text("exclude-filter");
    group.exclude_type = reader.text("exclude-type");
    group.expected_status = trim(reader.text("expected-status"));
    group.include_all_proxies = include_all || reader.flag("include-all-proxies");
    group.include_all_providers = include_all || reader.flag("include-all-providers");
    group.hidden = reader.flag("hidden");
    group.icon = reader.text("icon");
}

}  // namespace

GroupConfig read_group(const YamlMapping& entry, std::vector<OptionNote>& notes) {
    SectionReader reader(entry, notes);
    GroupConfig group;
    std::string type;
    try {
        group.name = reader.text("name");
        type = reader.text("type");
    } catch (const OptionError&) {
    }
    if (group.name.empty() || type.empty()) throw OptionError("format error");

    with_prefix(fmt::format("format error: {}: ", group.name),
                [&] { read_common_keys(reader, group); });
    group.kind = read_kind(type, group.name);
    read_own_keys(reader, group);

    if (!group.filter.empty())
        group.filter_patterns =
            with_prefix(group.name + ": filter: ", [&] { return compile_filter(group.filter); });
    if (!group.exclude_filter.empty())
        group.exclude_patterns = with_prefix(group.name + ": exclude-filter: ",
                                             [&] { return compile_filter(group.exclude_filter); });
    if (auto ranges = parse_number_ranges(group.expected_status, UINT16_MAX); !ranges)
        throw OptionError(fmt::format("{}: {}", group.name, ranges.error().text()));
    if (group.expected_status.empty()) group.expected_status = "*";

    for (auto key : {"routing-mark", "interface-name", "dialer-proxy"})
        reader.not_applied(key, "a group does not dial");
    for (std::string_view key : reader.unread_keys())
        if (std::ranges::find(kKnownKeys, to_lower(key)) == std::end(kKnownKeys))
            reader.note(kUnknownKey, key, "unknown key");
    return group;
}

}  // namespace torvale
