#include "mitm/rules/views.h"

#include <algorithm>
#include <type_traits>

#include "base/base64.h"
#include "base/unless_empty.h"
#include "mitm/rules/cron.h"
#include "mitm/rules/line_fields.h"

namespace torvale::mitm {
namespace {

std::optional<std::string> text_of(const std::optional<RulePattern>& pattern) {
    if (!pattern) return {};
    return pattern->text();
}

struct HeaderActionView {
    using Action = ipc::MitmHeaderAction;
    ipc::MitmHeaderRewrite& view;

    void operator()(const HeaderRewrite::Add& add) {
        view.action = Action::Add;
        view.name = add.name;
        view.value = add.value;
    }
    void operator()(const HeaderRewrite::Delete& removal) {
        view.action = Action::Delete;
        view.name = removal.name;
    }
    void operator()(const HeaderRewrite::Replace& replace) {
        view.action = Action::Replace;
        view.name = replace.name;
        view.value = replace.value;
    }
    void operator()(const HeaderRewrite::ReplaceInValue& replace) {
        view.action = Action::ReplaceRegex;
        view.name = replace.name;
        view.regex = replace.pattern.text();
        view.replacement = replace.replacement;
    }
    void operator()(const HeaderRewrite::ReplaceInHead& replace) {
        view.action = Action::TextReplace;
        view.regex = replace.pattern.text();
        view.replacement = replace.replacement;
    }
};

struct BodyEditView {
    ipc::MitmBodyRewrite& view;

    void operator()(const std::vector<BodyRewrite::Replacement>& replacements) {
        for (const BodyRewrite::Replacement& one : replacements)
            view.replacements.push_back({one.pattern.text(), one.replacement});
    }
    void operator()(const BodyRewrite::Jq& jq) { view.jq = jq.program; }
    void operator()(const BodyRewrite::JqFile& jq) { view.jq = jq.path; }
};

struct MockBodyView {
    using Type = ipc::MitmDataType;
    ipc::MitmMapLocal& view;

    void operator()(const Mock::Text& body) { set(Type::Text, body.text); }
    void operator()(const Mock::TinyGif&) { set(Type::TinyGif, {}); }
    void operator()(const Mock::Bytes& body) { set(Type::Base64, to_base64(body.bytes)); }
    void operator()(const Mock::File& body) { set(Type::File, body.path); }
    void set(Type type, std::string data) {
        view.data_type = type;
        view.data = std::move(data);
    }
};

// The patterns of a rule; those of modules are only tried here.
template <class F>
void for_each_pattern(const HeadPatterns& heads, F& see) {
    if (heads.request) see(*heads.request);
    if (heads.response) see(*heads.response);
}
template <class F>
void for_each_pattern(const UrlRewrite& rule, F& see) {
    see(rule.pattern);
    if (rule.request_head) see(*rule.request_head);
}
template <class F>
void for_each_pattern(const HeaderRewrite& rule, F& see) {
    if (auto* replace = std::get_if<HeaderRewrite::ReplaceInValue>(&rule.action))
        see(replace->pattern);
    if (auto* replace = std::get_if<HeaderRewrite::ReplaceInHead>(&rule.action))
        see(replace->pattern);
    see(rule.pattern);
    for_each_pattern(rule.heads, see);
}
template <class F>
void for_each_pattern(const BodyRewrite& rule, F& see) {
    if (auto* replacements = std::get_if<std::vector<BodyRewrite::Replacement>>(&rule.edit))
        for (const BodyRewrite::Replacement& replacement : *replacements)
            see(replacement.pattern);
    see(rule.pattern);
    for_each_pattern(rule.heads, see);
}
template <class F>
void for_each_pattern(const Mock& mock, F& see) {
    see(mock.pattern);
    if (mock.request_head) see(*mock.request_head);
}
template <class F>
void for_each_pattern(const Script& script, F& see) {
    if (script.pattern) see(*script.pattern);
    for_each_pattern(script.heads, see);
}

template <class T>
std::optional<ipc::MitmLineView> view_of_value(const Parsed<T>& value) {
    if (!value || find_fault(value)) return {};
    return view_of(*value);
}
template <class T>
std::optional<ipc::MitmLineView> view_of_value(const T& list) {
    return view_of(list);
}

}  // namespace

std::optional<LineError> find_fault(const HostList& list) {
    return list.error;
}
std::optional<LineError> find_fault(const ClientList& list) {
    return list.error;
}
template <class T>
std::optional<LineError> find_fault(const Parsed<T>& rule) {
    if (!rule) return rule.error();
    std::optional<LineError> fault;
    auto see = [&](const RulePattern& pattern) {
        if (const auto& compiled = pattern.compiled(); !fault && !compiled)
            fault = {IssueKind::Pattern, compiled.error().text()};
    };
    for_each_pattern(*rule, see);
    if constexpr (std::is_same_v<T, Script>)
        if (!fault && rule->kind == Script::Kind::Cron)
            if (const auto schedule = CronSchedule::parse(rule->cron); !schedule)
                fault = schedule.error();
    return fault;
}
template std::optional<LineError> find_fault(const Parsed<UrlRewrite>&);
template std::optional<LineError> find_fault(const Parsed<HeaderRewrite>&);
template std::optional<LineError> find_fault(const Parsed<BodyRewrite>&);
template std::optional<LineError> find_fault(const Parsed<Mock>&);
template std::optional<LineError> find_fault(const Parsed<Script>&);

ipc::MitmLineView view_of(const UrlRewrite& rule) {
    return ipc::MitmUrlRewrite{rule.pattern.text(), rule.action, unless_empty(rule.replacement),
                               text_of(rule.request_head)};
}

ipc::MitmLineView view_of(const HeaderRewrite& rule) {
    ipc::MitmHeaderRewrite view{rule.phase, rule.pattern.text(), text_of(rule.heads.request),
                                text_of(rule.heads.response)};
    std::visit(HeaderActionView{view}, rule.action);
    return view;
}

ipc::MitmLineView view_of(const BodyRewrite& rule) {
    ipc::MitmBodyRewrite view{rule.phase, rule.pattern.text(), text_of(rule.heads.request),
                              text_of(rule.heads.response)};
    std::visit(BodyEditView{view}, rule.edit);
    return view;
}

ipc::MitmLineView view_of(const Mock& mock) {
    ipc::MitmMapLocal view{.pattern = mock.pattern.text(),
                           .request_head = text_of(mock.request_head),
                           .content_type = mock.content_type};
    if (mock.use == Mock::Use::Answer) view.status = mock.status;
    for (const Header& header : mock.headers)
        view.headers.push_back({header.name, header.value});
    std::visit(MockBodyView{view}, mock.body);
    return view;
}

ipc::MitmLineView view_of(const Script& script) {
    ipc::MitmScript view{.name = script.name,
                         .kind = script.kind,
                         .path = script.path,
                         .pattern = text_of(script.pattern),
                         .request_head = text_of(script.heads.request),
                         .response_head = text_of(script.heads.response),
                         .cronexp = unless_empty(script.cron),
                         .event = unless_empty(script.event),
                         .requires_body = script.requires_body,
                         .binary_body = script.binary_body,
                         .timeout_ms = uint64_t(time_limit(script).count())};
    if (script.max_size > 0) view.max_size = script.max_size;
    return view;
}

std::optional<ipc::MitmLineView> view_of(const HostList& list) {
    if (list.patterns.empty()) return {};
    ipc::MitmHosts view;
    for (const HostPattern& pattern : list.patterns)
        view.entries.push_back({pattern.host, pattern.port, pattern.is_excluded, {}});
    return view;
}

std::optional<ipc::MitmLineView> view_of(const ClientList& list) {
    if (list.networks.empty()) return {};
    ipc::MitmSources view;
    for (const ClientNetwork& client : list.networks)
        view.entries.push_back({client.network.text(), client.is_excluded});
    return view;
}

ipc::MitmValidateResult report_on(const Section& section) {
    ipc::MitmValidateResult report;
    for_each_list(section, [&](std::string_view key, const auto& entries) {
        const std::string name(key);
        for (const auto& entry : entries) {
            const auto index = uint32_t(std::min<size_t>(entry.position, UINT32_MAX));
            if (const auto error = find_fault(entry.value))
                report.issues[name].push_back({index, error->kind, error->message});
            if (auto view = view_of_value(entry.value))
                report.views[name].push_back({index, std::move(*view)});
        }
    });
    if (const auto limits = with_defaults(section.limits); !limits)
        report.issues["limits"].push_back({0, IssueKind::Syntax, limits.error().text()});
    return report;
}

std::chrono::milliseconds time_limit(const Script& script) {
    using Kind = Script::Kind;
    const bool has_time =
        script.kind == Kind::Cron || script.kind == Kind::Event || script.kind == Kind::Generic;
    const double most = has_time ? 3600 : 60;
    const double seconds = std::min(script.timeout.value_or(5), most);
    return std::chrono::milliseconds(std::max<int64_t>(1, int64_t(seconds * 1000)));
}

}  // namespace torvale::mitm
