#include "mitm/modules/builder.h"

#include <algorithm>
#include <iterator>

#include "base/address.h"
#include "base/text.h"
#include "http_head/media_type.h"
#include "mitm/modules/requirement.h"
#include "mitm/modules/splitting.h"
#include "mitm/rules/line_fields.h"

namespace torvale::mitm {
namespace {

// Puts a rule into the list of its kind, once the file that it names is known.
struct Adder {
    ModuleBuilder& builder;
    uint32_t line;

    void operator()(UrlRewrite& rule) { put(section().url_rewrite, rule); }
    void operator()(HeaderRewrite& rule) { put(section().header_rewrite, rule); }
    void operator()(BodyRewrite& rule) {
        if (auto* file = std::get_if<BodyRewrite::JqFile>(&rule.edit))
            if (!find(file->path, ResourceKind::Jq)) return;
        put(section().body_rewrite, rule);
    }
    void operator()(Mock& mock) {
        if (auto* file = std::get_if<Mock::File>(&mock.body)) {
            if (!find(file->path, ResourceKind::MapLocal)) return;
            if (is_url(file->path)) {
                const std::string_view path = file->path;
                const auto type =
                    http::media_type_of_name(path.substr(0, path.find_first_of("?#")));
                if (!type.empty()) mock.content_type = type;
            }
        }
        const bool is_answer = mock.use == Mock::Use::Answer;
        put(is_answer ? section().map_local : section().request_body_mock, mock);
    }
    void operator()(Script& script) {
        if (find(script.path, ResourceKind::Script)) put(section().script, script);
    }

    Section& section() { return builder.module.section; }
    bool find(std::string& path, ResourceKind kind) {
        auto found = builder.resolve(path, kind, line);
        if (found) path = std::move(*found);
        return found.has_value();
    }
    template <class T>
    void put(std::vector<Entry<Parsed<T>>>& rules, T& rule) {
        builder.put(rules, Parsed<T>(std::move(rule)), line);
    }
};

}  // namespace

void ModuleBuilder::note(uint32_t line, Refusal refusal) {
    notes_.emplace(line, ipc::MitmModuleIgnored{line, text_at(line), refusal.reason,
                                                std::move(refusal.detail)});
}

std::string ModuleBuilder::text_at(uint32_t line) {
    const size_t index = line == 0 ? 0 : line - 1;
    if (index >= lines_.size() || !copies_.take(lines_[index].size())) return {};
    return std::string(lines_[index]);
}

void ModuleBuilder::add(Record record, uint32_t line) {
    std::visit(Adder{*this, line}, record);
}

const std::string* ModuleBuilder::find_attachment(std::string_view name) const {
    const auto found = context_.attachments.find(std::string(name));
    return found == context_.attachments.end() ? nullptr : &found->second;
}

std::optional<std::string> ModuleBuilder::resolve(std::string_view reference, ResourceKind kind,
                                                  uint32_t line) {
    reference = strip_quotes(reference);
    if (!is_url(reference)) {
        const std::string* path = find_attachment(reference);
        if (path) return *path;
        note(line, {Reason::NoAttachment, std::string(reference)});
        return {};
    }
    // Scripts and jq programs see what is decrypted: nobody on the way may change them.
    const bool is_program = kind != ResourceKind::MapLocal;
    if (is_program && equal_ignoring_case(reference.substr(0, 5), "http:")) {
        note(line, {Reason::Unreadable, "scripts come over https only"});
        return {};
    }
    auto& resources = module.view.resources;
    const auto [known, is_new] = resources_.emplace(reference, resources.size());
    if (is_new) resources.push_back({std::string(reference), kind, {}});
    std::vector<uint32_t>& lines = resources[known->second].lines;
    if (lines.empty() || lines.back() != line) lines.push_back(line);
    return std::string(reference);
}

void ModuleBuilder::set_host(std::string_view host, std::vector<std::string> values,
                             uint32_t line) {
    auto& hosts = module.view.network.hosts;
    const auto [known, is_new] = hosts_.emplace(host, hosts.size());
    if (is_new) hosts.emplace_back();
    hosts[known->second] = {std::string(host), std::move(values), line};
}

void ModuleBuilder::set_host_server(std::string_view host, std::string server) {
    auto& policy = module.view.network.nameserver_policy;
    const auto [known, is_new] = host_servers_.emplace(host, policy.size());
    if (is_new) policy.emplace_back();
    policy[known->second] = {std::string(host), {std::move(server)}};
}

// "Don't check certificates" is only taken for the hosts that the module names.
void ModuleBuilder::finish_verification() {
    if (!skip_verify_line_) return;
    HostList named;
    bool names_all = false;
    for (const auto* lists : {&module.first_hosts, &module.section.hostname})
        for (const Entry<HostList>& list : *lists)
            for (const HostPattern& pattern : list.value.patterns) {
                if (pattern.is_excluded) continue;
                if (pattern.host.find_first_not_of('*') == pattern.host.npos)
                    names_all = true;
                else
                    named.patterns.push_back(pattern);
            }
    if (names_all) note(*skip_verify_line_, {Reason::SkipVerifyAll});
    if (!named.patterns.empty())
        put(module.section.skip_server_cert_verify_hostname, std::move(named), *skip_verify_line_);
}

bool is_encrypted(std::string_view server) {
    const auto url = split_once(server, "://");
    return url && is_one_of(url->first, {"tls", "https", "quic"});
}

// Where a module has encrypted servers, its plain ones only find the others: nothing else that is
// looked up should be readable.
void ModuleBuilder::finish_nameservers() {
    ipc::MitmModuleNetwork& network = module.view.network;
    auto plain = plain_nameserver.fold(plain_lists);
    auto encrypted = encrypted_nameserver.fold(plain_lists);
    if (plain && encrypted) {
        std::vector<std::string> addresses;
        for (const auto list : {&ipc::MitmListEdit::before, &ipc::MitmListEdit::after})
            for (const std::string& server : (*plain).*list) {
                if (IpAddress::parse(server))
                    addresses.push_back(server);
                else if (is_encrypted(server))
                    ((*encrypted).*list).push_back(server);
            }
        if (!addresses.empty()) network.default_nameserver = {.before = std::move(addresses)};
    }
    if (encrypted || plain)
        network.nameserver = encrypted ? std::move(encrypted) : std::move(plain);
}

Module ModuleBuilder::finish() && {
    finish_verification();
    finish_nameservers();
    ipc::MitmModuleView& view = module.view;
    view.arguments = arguments.declared();
    const auto set = [&](std::optional<ipc::MitmListEdit>& list, const ListEdits& edits) {
        if (auto edit = edits.fold(plain_lists)) list = std::move(edit);
    };
    set(view.network.fake_ip_filter, fake_ip_filter);
    set(view.network.route_exclude_address, excluded_routes);
    set(view.network.bypass_domain, bypass_domain);
    if (view.meta.requirement)
        if (const auto reason = test_requirement(*view.meta.requirement, context_.language))
            view.off = {*reason};
    view.asks_consent = !view.network.lines.empty() ||
                        !module.section.skip_server_cert_verify_hostname.empty() ||
                        !module.section.client_source_address.empty();
    for (auto& [line, ignored] : notes_)
        view.ignored.push_back(std::move(ignored));
    return std::move(module);
}

}  // namespace torvale::mitm
