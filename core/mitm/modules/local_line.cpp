#include "mitm/modules/local_line.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/character.h"
#include "base/text.h"
#include "http_head/headers.h"
#include "mitm/modules/setting_lines.h"
#include "mitm/modules/splitting.h"
#include "mitm/rules/line_fields.h"
#include "mitm/rules/lines.h"

namespace torvale::mitm {
namespace {

using Kind = Script::Kind;

constexpr std::pair<std::string_view, std::string_view> kFilters[] = {
    {"host", "DOMAIN"},
    {"host-suffix", "DOMAIN-SUFFIX"},
    {"host-keyword", "DOMAIN-KEYWORD"},
    {"host-wildcard", "DOMAIN-WILDCARD"},
    {"ip-cidr", "IP-CIDR"},
    {"ip6-cidr", "IP-CIDR6"},
    {"geoip", "GEOIP"},
    {"ip-asn", "IP-ASN"},
    {"user-agent", "USER-AGENT"},
    {"final", "FINAL"}};

// "TIMES SCRIPT ...", where the times are 5 or 6 fields; where they end, the script tells.
std::optional<std::pair<std::string, std::string_view>> split_task(std::string_view line) {
    const auto is_field = [](std::string_view word) {
        return std::ranges::all_of(word, [](char c) {
            return is_letter_or_digit(c) || std::string_view("*?/,-#").contains(c);
        });
    };
    std::string times;
    for (size_t count = 0; count <= 6; ++count) {
        const auto [word, rest] = take_word(line);
        if (count >= 5 && (word.contains("://") || word.contains(".js")))
            return {{std::move(times), trim(line)}};
        if (word.empty() || !is_field(word)) return {};
        times += (times.empty() ? "" : " ") + std::string(word);
        line = rest;
    }
    return {};
}

Script make_script(Kind kind, std::string_view reference) {
    const std::string_view path = reference.substr(0, reference.find_first_of("#?"));
    return {.kind = kind,
            .name = std::string(path.substr(path.rfind('/') + 1)),
            .path = std::string(reference)};
}

Taken<> read_filter(RuleReader& rules, std::string_view line, uint32_t number) {
    constexpr std::string_view kDropped[] = {"force-cellular", "multi-interface",
                                             "multi-interface-balance", "via-interface"};
    std::vector<std::string_view> fields;
    for (const std::string_view field : Split(line, ','))
        fields.push_back(trim(field));
    if (fields.size() < 2) return unreadable("expected type, value, policy");
    const std::string type = to_lower(fields[0]);
    if (type == "final") return refuse(Reason::FinalRule);
    const auto known = std::ranges::find(kFilters, type, [](const auto& row) { return row.first; });
    if (known == std::end(kFilters)) return unreadable(fmt::format("unknown filter {}", fields[0]));
    if (fields.size() < 3 || fields[2].empty()) return unreadable("expected a policy");
    std::string rule = fmt::format("{},{},{}", known->second, fields[1], fields[2]);
    for (size_t i = 3; i < fields.size(); ++i) {
        const std::string option = to_lower(fields[i].substr(0, fields[i].find('=')));
        if (std::ranges::find(kDropped, option) == std::end(kDropped))
            rule += fmt::format(",{}", fields[i]);
    }
    return rules.read(rule, number);
}

Taken<> read_task(ModuleBuilder& module, std::string_view line, uint32_t number) {
    constexpr std::string_view kNetwork = "event-network", kInteraction = "event-interaction";
    module.declare_script(number);
    const std::string word = to_lower(line.substr(0, kInteraction.size()));
    Script head;
    std::string_view rest;
    if (word.starts_with(kNetwork)) {
        head = {.kind = Kind::Event, .event = "network-changed"};
        rest = line.substr(kNetwork.size());
    } else if (word == kInteraction) {
        rest = line.substr(kInteraction.size());
    } else if (auto task = split_task(line)) {
        head = {.kind = Kind::Cron, .cron = std::move(task->first)};
        rest = task->second;
    } else if (word.starts_with("event-")) {
        return refuse(Reason::Event);
    } else {
        return unreadable("expected a cron expression or an event");
    }

    const std::string_view reference = trim(rest.substr(0, rest.find(',')));
    if (reference.empty()) return unreadable("expected a script");
    Script script = make_script(head.kind, reference);
    script.cron = std::move(head.cron);
    script.event = std::move(head.event);
    script.timeout = 60;
    std::string key;  // also of the values after the next commas
    for (const std::string_view piece : Split(rest, ',')) {
        if (piece.data() == rest.data()) continue;  // the script
        const auto option = split_once(piece, "=");
        if (option) key = to_lower(trim(option->first));
        const std::string_view value = trim(option ? option->second : piece);
        if (key == "tag" && !value.empty()) script.name = value;
        if (key == "enabled" && equal_ignoring_case(value, "false"))
            return refuse(Reason::Disabled);
        if (key == "require-devices") return refuse(Reason::Requirement, "require-devices");
    }
    module.add(std::move(script), number);
    return {};
}

// "A type B": the type's word stands again between two values.
Taken<std::pair<std::string_view, std::string_view>> split_pair(std::string_view text,
                                                                std::string_view type) {
    const std::string mark = std::string(type) + " ";
    const size_t at = text.find(mark, 1);
    if (at == text.npos || trim(text.substr(0, at)).empty())
        return unreadable(fmt::format("expected a value, {} and a value", type));
    return std::pair(trim(text.substr(0, at)), trim(text.substr(at + mark.size())));
}

// Content-Type\r\nName: value echo-response FILE
Taken<Mock> read_echo(std::string_view argument) {
    auto [head, file] = TRY(split_pair(argument, "echo-response"));
    Mock mock{.body = Mock::File{std::string(file)}, .content_type = "application/octet-stream"};
    constexpr std::string_view kBreak = "\\r\\n";
    for (bool is_first = true; is_first || !head.empty(); is_first = false) {
        const size_t end = std::min(head.find(kBreak), head.size());
        const std::string_view line = head.substr(0, end);
        head.remove_prefix(std::min(end + kBreak.size(), head.size()));
        const auto parts = split_once(line, ":");
        if (!is_first && !parts) return unreadable("expected Name: value, not " + quote(line));
        const std::string_view name = is_first ? "Content-Type" : trim(parts->first);
        const std::string_view value = trim(is_first ? line : parts->second);
        if (!http::is_token(name)) return unreadable("invalid header name " + quote(name));
        if (!http::is_field_value(value)) return unreadable("invalid header value " + quote(value));
        mock.headers.push_back({std::string(name), std::string(value)});
    }
    return mock;
}

struct ScriptType {
    std::string_view word;
    Kind kind;
    bool requires_body;
};
constexpr ScriptType kScripts[] = {{"script-request-header", Kind::HttpRequest, false},
                                   {"script-request-body", Kind::HttpRequest, true},
                                   {"script-response-header", Kind::HttpResponse, false},
                                   {"script-response-body", Kind::HttpResponse, true},
                                   {"script-echo-response", Kind::HttpRequest, false},
                                   {"script-analyze-echo-response", Kind::HttpRequest, true}};

// What follows the pattern and its "url".
Taken<Record> read_type(const RulePattern& pattern, const HeadPatterns& heads,
                        std::string_view text) {
    const auto [word, argument] = take_word(text);
    const std::string type = to_lower(word);
    const Phase phase = type.contains("response") ? Phase::Response : Phase::Request;
    if (const auto known = std::ranges::find(kScripts, type, &ScriptType::word);
        known != std::end(kScripts)) {
        if (argument.empty()) return unreadable("expected a script");
        Script script = make_script(known->kind, take_word(argument).first);
        script.pattern = pattern;
        script.heads = heads;
        script.requires_body = known->requires_body;
        return script;
    }
    if (is_one_of(type, {"302", "307"})) {
        if (argument.empty() || !take_word(argument).second.empty())
            return unreadable(fmt::format("{} takes one target", type));
        return UrlRewrite{pattern, *find_url_action(type), std::string(argument), heads.request};
    }
    if (argument.empty() && type != "reject-tinygif" && type.starts_with("reject"))
        if (const auto action = find_url_action(type))
            return UrlRewrite{pattern, *action, {}, heads.request};
    if (is_one_of(type, {"request-body", "response-body"})) {
        const auto [regex, replacement] = TRY(split_pair(argument, type));
        return BodyRewrite{phase, pattern, heads,
                           std::vector{BodyRewrite::Replacement{
                               RulePattern(std::string(regex), RulePattern::Meant::Lines),
                               std::string(replacement)}}};
    }
    if (is_one_of(type, {"request-header", "response-header"})) {
        const auto [regex, replacement] = TRY(split_pair(argument, type));
        return HeaderRewrite{
            phase, pattern, heads,
            HeaderRewrite::ReplaceInHead{RulePattern(std::string(regex), RulePattern::Meant::Head),
                                         std::string(replacement)}};
    }
    if (!argument.empty() && is_one_of(type, {"jsonjq-request-body", "jsonjq-response-body"}))
        return BodyRewrite{phase, pattern, heads,
                           BodyRewrite::Jq{std::string(strip_quotes(argument))}};
    if (type == "echo-response") {
        Mock mock = TRY(read_echo(argument));
        mock.pattern = pattern;
        mock.request_head = heads.request;
        return mock;
    }
    return unreadable(fmt::format("unknown rewrite type {}", type));
}

Taken<> read_rewrite(ModuleBuilder& module, std::string_view line, uint32_t number) {
    HeadPatterns heads;
    auto [pattern, rest] = take_word(line);
    if (const auto parts = split_once(line, " url-and-header ")) {
        const std::string_view head = take_word(parts->first).second;
        if (head.empty()) return unreadable("expected a pattern and a head");
        heads.request = RulePattern(std::string(head), RulePattern::Meant::Head);
        rest = parts->second;
    } else {
        const auto [word, after] = take_word(rest);
        if (word != "url" || after.empty()) return unreadable("expected url or url-and-header");
        rest = after;
    }
    Record record = TRY(read_type(RulePattern(std::string(pattern)), heads, rest));
    if (std::holds_alternative<Script>(record)) module.declare_script(number);
    module.add(std::move(record), number);
    return {};
}

}  // namespace

std::optional<LocalLine> classify_local_line(std::string_view line) {
    const std::string first = to_lower(trim(line.substr(0, line.find_first_of("=,"))));
    if (line.contains('=') && is_one_of(first, {"hostname", "skip_dst_ip", "skip_src_ip",
                                                "skip_validating_cert", "passphrase", "p12"}))
        return LocalLine::Setting;
    if (line.contains(',') &&
        std::ranges::any_of(kFilters, [&](const auto& row) { return row.first == first; }))
        return LocalLine::Filter;
    if (equal_ignoring_case(line.substr(0, 6), "event-") || split_task(line))
        return LocalLine::Task;
    const auto [second, rest] = take_word(take_word(line).second);
    if ((second == "url" && !rest.empty()) || line.contains(" url-and-header "))
        return LocalLine::Rewrite;
    return {};
}

Taken<> read_local_line(ModuleBuilder& module, RuleReader& rules, LocalLine kind,
                        std::string_view line, uint32_t number) {
    switch (kind) {
        case LocalLine::Setting:
            return read_mitm_line(module, line, number);
        case LocalLine::Filter:
            return read_filter(rules, line, number);
        case LocalLine::Task:
            return read_task(module, line, number);
        case LocalLine::Rewrite:
            return read_rewrite(module, line, number);
    }
    return {};
}

}  // namespace torvale::mitm
