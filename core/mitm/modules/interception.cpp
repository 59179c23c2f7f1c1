#include "mitm/modules/interception.h"

#include <fmt/format.h>

#include <iterator>
#include <set>

namespace torvale::mitm {
namespace {

Result<std::string> find_text(const ModuleSpec& spec, const ModuleTexts& texts) {
    if (spec.text) return *spec.text;
    if (!spec.path) return fail(ErrorKind::InvalidInput, "neither path nor text is given");
    const auto found = texts.find(*spec.path);
    if (found == texts.end()) return fail(ErrorKind::NotFound, "not read");
    return found->second;
}

// Puts a module's entries behind those that are there.
template <class T>
void append(std::vector<Entry<T>>& all, const std::vector<Entry<T>>& more,
            const std::string& label) {
    for (Entry<T> entry : more) {
        entry.module = label;
        all.push_back(std::move(entry));
    }
}

}  // namespace

std::string ListedModule::label() const {
    const auto& own = module.view.meta.name;
    const bool is_short = own && own->size() <= 256;  // every rule has a copy
    return is_short && *own != name ? fmt::format("{} ({})", *own, name) : name;
}

ProfileWarning ListedModule::warn_of_line(uint32_t line, std::string_view why) const {
    const std::string place = line > 0 ? fmt::format("line {}", line) : "a line";
    return {.code = "mitm_line",
            .path = "mitm.modules",
            .message = fmt::format("module {}: {} is left out: {}", label(), place, why)};
}

std::vector<ListedModule> read_modules(const ModuleSettings& settings, const ModuleTexts& texts) {
    std::vector<ListedModule> modules;
    std::set<std::string_view> names;
    for (const ModuleSpec& spec : settings.modules) {
        ListedModule listed{.name = spec.name, .is_enabled = spec.enabled};
        const auto text = find_text(spec, texts);
        if (!names.insert(spec.name).second)
            listed.problem = ipc::MitmModuleProblem::Duplicate();
        else if (!text)
            listed.problem = ipc::MitmModuleProblem::Unreadable{text.error().text()};
        else
            listed.module = read_module(*text, context_of(spec, settings.language));
        modules.push_back(std::move(listed));
    }
    return modules;
}

Section join_rules(const Interception& interception) {
    Section all = interception.section;
    std::vector<Entry<HostList>> first;
    for (const ListedModule& listed : interception.modules) {
        if (!listed.is_active()) continue;
        const Module& module = listed.module;
        const Section& rules = module.section;
        const std::string label = listed.label();
        append(first, module.first_hosts, label);
        append(all.hostname, rules.hostname, label);
        append(all.hostname_disabled, rules.hostname_disabled, label);
        append(all.skip_server_cert_verify_hostname, rules.skip_server_cert_verify_hostname, label);
        append(all.client_source_address, rules.client_source_address, label);
        append(all.url_rewrite, rules.url_rewrite, label);
        append(all.header_rewrite, rules.header_rewrite, label);
        append(all.body_rewrite, rules.body_rewrite, label);
        append(all.map_local, rules.map_local, label);
        append(all.request_body_mock, rules.request_body_mock, label);
        append(all.script, rules.script, label);
        all.inline_scripts.insert(rules.inline_scripts.begin(), rules.inline_scripts.end());
        all.h2 |= rules.h2;
    }
    all.hostname.insert(all.hostname.begin(), std::make_move_iterator(first.begin()),
                        std::make_move_iterator(first.end()));
    return all;
}

}  // namespace torvale::mitm
