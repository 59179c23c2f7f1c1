#include "mitm/rules/views.h"

#include <algorithm>

#include "base/base64.h"

namespace torvale::mitm {
namespace {

std::optional<std::string> text_of(const std::optional<RulePattern>& pattern) {
    if (!pattern) return {};
    return pattern->text();
}

std::optional<std::string> unless_empty(const std::string& text) {
    if (text.empty()) return {};
    return text;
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

}  // namespace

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

std::chrono::milliseconds time_limit(const Script& script) {
    using Kind = Script::Kind;
    const bool has_time =
        script.kind == Kind::Cron || script.kind == Kind::Event || script.kind == Kind::Generic;
    const double most = has_time ? 3600 : 60;
    const double seconds = std::min(script.timeout.value_or(5), most);
    return std::chrono::milliseconds(std::max<int64_t>(1, int64_t(seconds * 1000)));
}

}  // namespace torvale::mitm
