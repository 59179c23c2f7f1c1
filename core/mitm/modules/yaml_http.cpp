#include "mitm/modules/yaml_http.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/base64.h"
#include "base/hex.h"
#include "base/number.h"
#include "base/text.h"
#include "base/unless_empty.h"
#include "crypto/hash.h"
#include "http_head/headers.h"
#include "json/json.h"
#include "mitm/modules/splitting.h"
#include "mitm/modules/texts.h"
#include "mitm/rules/line_fields.h"
#include "mitm/rules/lines.h"
#include "mitm/rules/script_line.h"
#include "yaml/json.h"

namespace torvale::mitm {
namespace {

using Action = UrlRewrite::Action;

// What hosts of this form mean without a port is HTTPS alone.
std::string with_port(std::string_view host) {
    const size_t colon = host.rfind(':');
    const std::string_view port = colon == host.npos ? std::string_view() : host.substr(colon + 1);
    if (port == "*") return std::string(host.substr(0, colon)) + ":0";
    if (parse_written_number<uint16_t>(port)) return std::string(host);
    return std::string(host) + ":443";
}

Taken<UrlRewrite> read_url(std::string_view text) {
    const auto words = split_words(text);
    if (words.size() != 2 && words.size() != 3)
        return unreadable("expected pattern, replacement and type");
    const std::string_view type = words.back();
    const auto action = type == "transparent" ? Action::Header : find_url_action(type);
    if (!action || (has_target(*action) && words.size() == 2))
        return unreadable(fmt::format("unknown type {}", type));
    UrlRewrite rule{.pattern = RulePattern(std::string(words[0])), .action = *action};
    if (has_target(*action)) rule.replacement = words[1];
    return rule;
}

// "request-add" and the like.
std::optional<std::pair<Phase, std::string_view>> split_action(std::string_view word) {
    if (word.starts_with("request-")) return {{Phase::Request, word.substr(8)}};
    if (word.starts_with("response-")) return {{Phase::Response, word.substr(9)}};
    return {};
}

Taken<HeaderRewrite> read_header(std::string_view text) {
    const auto [pattern, after_pattern] = take_word(text);
    const auto [word, after_word] = take_word(after_pattern);
    const auto [name, value] = take_word(after_word);
    if (name.empty()) return unreadable("expected pattern, action and header");
    const auto action = split_action(word);
    if (!action) return unreadable(fmt::format("unknown action {}", word));
    if (!http::is_token(name)) return unreadable("invalid header name " + quote(name));
    HeaderRewrite rule{.phase = action->first, .pattern = RulePattern(std::string(pattern))};
    const std::string_view type = action->second;
    if (is_one_of(type, {"add", "replace"})) {
        if (!http::is_field_value(value)) return unreadable("invalid header value " + quote(value));
        if (type == "add")
            rule.action = HeaderRewrite::Add{std::string(name), std::string(value)};
        else
            rule.action = HeaderRewrite::Replace{std::string(name), std::string(value)};
    } else if (type == "del") {
        rule.action = HeaderRewrite::Delete{std::string(name)};
    } else if (type == "replace-regex") {
        const auto [regex, replacement] = take_word(value);
        if (regex.size() == value.size()) return unreadable("expected a regex and its replacement");
        rule.action = HeaderRewrite::ReplaceInValue{
            std::string(name), RulePattern(std::string(regex)), std::string(replacement)};
    } else {
        return unreadable(fmt::format("unknown action {}", type));
    }
    return rule;
}

Taken<std::string> to_program(std::string_view type, const std::vector<std::string_view>& words) {
    const bool deletes = type == "json-del";
    if (words.empty() || (!deletes && words.size() % 2 != 0))
        return unreadable(fmt::format("{} takes paths{}", type, deletes ? "" : " and values"));
    std::vector<std::string> steps;
    for (size_t i = 0; i < words.size(); ++i) {
        const std::string path = TRY(to_jq_path(words[i]));
        const std::string is_there = fmt::format("if ({} | . != null and . != false)", path);
        if (deletes) {
            steps.push_back(fmt::format("{} then del({}) else . end", is_there, path));
            continue;
        }
        const std::string_view written = words[++i];
        const auto json = from_json(written);
        const std::string value = json ? to_json(*json) : json::write(written);
        const std::string condition =
            type == "json-add" ? fmt::format("if {} == null", path) : is_there;
        steps.push_back(fmt::format("{} then {} = {} else . end", condition, path, value));
    }
    return fmt::format("{}", fmt::join(steps, " | "));
}

Taken<BodyRewrite> read_body(std::string_view text) {
    const auto [pattern, after_pattern] = take_word(text);
    const auto [word, rest] = take_word(after_pattern);
    if (word.empty()) return unreadable("expected pattern and action");
    const auto action = split_action(word);
    if (!action) return unreadable(fmt::format("unknown action {}", word));
    const std::string_view type = action->second;
    const auto words = split_words(rest);
    BodyRewrite rule{.phase = action->first, .pattern = RulePattern(std::string(pattern))};
    if (type == "jq" && !rest.empty()) {
        rule.edit = BodyRewrite::Jq{std::string(strip_quotes(rest))};
    } else if (is_one_of(type, {"json-add", "json-replace", "json-del"})) {
        rule.edit = BodyRewrite::Jq{TRY(to_program(type, words))};
    } else if (type == "replace-regex" && !words.empty() && words.size() % 2 == 0) {
        std::vector<BodyRewrite::Replacement> replacements;
        for (size_t i = 0; i < words.size(); i += 2)
            replacements.push_back({RulePattern(std::string(words[i]), RulePattern::Meant::Lines),
                                    std::string(words[i + 1])});
        rule.edit = std::move(replacements);
    } else {
        return unreadable(fmt::format("unknown action {} or its arguments", type));
    }
    return rule;
}

Taken<std::vector<Header>> read_headers(const YamlMapping& headers) {
    std::vector<Header> result;
    for (const auto& [name, value] : headers) {
        if (!http::is_token(name)) return unreadable("invalid header name " + quote(name));
        const YamlSequence one = {value};
        for (const YamlValue& item : value.sequence() ? *value.sequence() : one) {
            std::string text = to_text(item);
            if (!http::is_field_value(text))
                return unreadable("invalid header value " + quote(text));
            result.push_back({name, std::move(text)});
        }
    }
    return result;
}

Taken<Mock> read_mock(const YamlValue& item) {
    const YamlMapping* mapping = item.mapping();
    std::string pattern = mapping ? text_at(*mapping, "match") : "";
    if (pattern.empty()) return unreadable("a mock needs match");
    Mock mock{.pattern = RulePattern(std::move(pattern)),
              .body = Mock::Text{text_at(*mapping, "text")},
              .content_type = "text/plain; charset=utf-8"};
    if (const YamlValue* base64 = mapping->find("base64")) {
        auto bytes = from_base64(trim(to_text(*base64)));
        if (!bytes) return unreadable("invalid base64: " + bytes.error().text());
        mock.body = Mock::Bytes{std::move(*bytes)};
        mock.content_type = "application/octet-stream";
    }
    if (const YamlValue* value = mapping->find("status-code")) {
        const std::string text = to_text(*value);
        const auto status = parse_written_number<uint16_t>(trim(text));
        if (!status || *status < 100 || *status > 999)
            return unreadable("invalid status-code " + text);
        mock.status = *status;
    }
    const YamlValue* headers = mapping->find("headers");
    if (headers && headers->mapping()) mock.headers = TRY(read_headers(*headers->mapping()));
    return mock;
}

Taken<> read_item(ModuleBuilder& module, std::string_view key, const YamlValue& item,
                  const YamlMapping& scripts, uint32_t line) {
    const std::string written = to_text(item);
    const std::string_view text = trim(written);
    if (key == "mitm")
        module.put(module.module.section.hostname, read_host_list(with_port(text)), line);
    else if (key == "force-http-engine")
        module.put(module.module.force_http_hosts, read_host_list(text), line);
    else if (is_one_of(key, {"rewrite", "url-rewrite"}))
        module.add(TRY(read_url(text)), line);
    else if (key == "header-rewrite")
        module.add(TRY(read_header(text)), line);
    else if (key == "body-rewrite")
        module.add(TRY(read_body(text)), line);
    else if (key == "mock")
        module.add(TRY(read_mock(item)), line);
    else if (key == "script")
        return read_yaml_script(module, YamlScript::Http, item, scripts, line);
    else
        return refuse(Reason::Setting, fmt::format("http.{}", key));
    return {};
}

Taken<Script::Kind> read_kind(const YamlMapping* item) {
    const std::string type = item ? text_at(*item, "type") : "";
    if (type == "request") return Script::Kind::HttpRequest;
    if (type == "response") return Script::Kind::HttpResponse;
    return refuse(Reason::ScriptType, unless_empty(type));
}

}  // namespace

uint32_t line_of(const YamlDocument& document, std::string_view path) {
    const auto found = document.lines.keys.find(path);
    return found == document.lines.keys.end() ? 1 : found->second;
}

uint32_t line_of_item(const YamlDocument& document, std::string_view path, size_t index) {
    const auto found = document.lines.items.find(path);
    const std::vector<uint32_t>* lines = path == "rules" ? &document.lines.rules
                                         : found == document.lines.items.end() ? nullptr
                                                                               : &found->second;
    return lines && index < lines->size() ? (*lines)[index] : line_of(document, path);
}

void read_yaml_http(ModuleBuilder& module, const YamlMapping& http, const YamlMapping& scripts,
                    const YamlDocument& document) {
    for (const auto& [key, value] : http) {
        const std::string path = "http." + key;
        if (!value.sequence()) {
            const bool is_ca = is_one_of(key, {"ca", "ca-passphrase"});
            module.note(line_of(document, path),
                        {is_ca ? Reason::ManagedCa : Reason::Setting, path});
            continue;
        }
        for (size_t i = 0; i < value.sequence()->size(); ++i) {
            const uint32_t line = line_of_item(document, path, i);
            module.note_unless(read_item(module, key, (*value.sequence())[i], scripts, line), line);
        }
    }
}

Taken<> read_yaml_script(ModuleBuilder& module, YamlScript kind, const YamlValue& item,
                         const YamlMapping& scripts, uint32_t line) {
    const YamlMapping* mapping = item.mapping();
    const bool is_cron = kind == YamlScript::Cron;
    Script script{.kind = is_cron ? Script::Kind::Cron : TRY(read_kind(mapping))};
    script.name = mapping ? text_at(*mapping, "name") : "";
    if (script.name.empty()) return unreadable("a script needs name");

    const YamlValue* known = scripts.find(script.name);
    const YamlMapping* source = known ? known->mapping() : nullptr;
    std::string payload;
    if (source) {
        script.path = text_at(*source, "url");
        if (script.path.empty()) script.path = text_at(*source, "path");
        if (script.path.empty()) payload = text_at(*source, "payload");
    }
    if (script.path.empty() && payload.empty())
        return unreadable("no script provider " + script.name);

    if (is_cron) {
        script.cron = text_at(*mapping, "cron");
        if (script.cron.empty()) return unreadable("a cron script needs cron");
    } else {
        std::string pattern = text_at(*mapping, "match");
        if (pattern.empty()) return unreadable("a script needs match");
        script.pattern = RulePattern(std::move(pattern));
    }
    script.requires_body = equal_ignoring_case(text_at(*mapping, "require-body"), "true");
    script.binary_body = equal_ignoring_case(text_at(*mapping, "binary-mode"), "true");
    script.max_size =
        parse_written_number<int64_t>(trim(text_at(*mapping, "max-size"))).value_or(0);
    script.timeout = parse_timeout(trim(text_at(*mapping, "timeout")));
    if (std::string argument = text_at(*mapping, "argument"); !argument.empty())
        script.argument = std::move(argument);

    module.declare_script(line);
    if (payload.empty()) {
        module.add(std::move(script), line);
        return {};
    }
    script.path = to_hex(hash_of(Hash::Sha256, as_bytes(payload))) + ".js";
    Section& section = module.module.section;
    section.inline_scripts.emplace(script.path, std::move(payload));
    module.put(section.script, Parsed<Script>(std::move(script)), line);
    return {};
}

}  // namespace torvale::mitm
