#include "mitm/modules/module.h"

#include <algorithm>

#include "base/utf8.h"
#include "mitm/modules/arguments.h"
#include "mitm/modules/formats.h"
#include "mitm/modules/splitting.h"

namespace torvale::mitm {
namespace {

// A module in YAML has one of these.
constexpr std::initializer_list<std::string_view> kKeys = {
    "http", "script-providers", "cron", "rules", "tiles", "dns", "hosts"};

}  // namespace

ModuleContext context_of(const ModuleSpec& spec, std::string language) {
    ModuleContext context{.attachments = spec.attachments, .language = std::move(language)};
    for (const auto& [name, value] : spec.arguments)
        context.arguments[name] = to_text(value);
    return context;
}

bool Module::gives_nothing() const {
    bool is_empty = first_hosts.empty() && force_http_hosts.empty() && view.rules.empty() &&
                    view.network.lines.empty();
    for_each_list(section, [&](auto, const auto& entries) { is_empty &= entries.empty(); });
    return is_empty;
}

Module read_module(std::string_view text, const ModuleContext& context) {
    text = skip_byte_order_mark(text);
    std::vector<std::string_view> lines = split_lines(text);
    // Lists in YAML may have lines of their own, too.
    const bool has_sections = std::ranges::any_of(lines, [](std::string_view line) {
        line = cut_comment(line);
        return line.starts_with('[') && line.ends_with(']') &&
               line.find_first_of("\"',") == line.npos;
    });
    if (has_sections) return read_sectioned_module(std::move(lines), context);

    const auto document = load_yaml_file(text, YamlUse::Module);
    const auto is_there = [&](std::string_view key) { return document->root.find(key) != nullptr; };
    if (document && std::ranges::any_of(kKeys, is_there))
        return read_yaml_module(*document, std::move(lines), context);

    const auto is_key = [&](std::string_view line) {
        return line.ends_with(':') && is_one_of(line.substr(0, line.size() - 1), kKeys);
    };
    const bool is_broken_yaml = !document && std::ranges::any_of(lines, is_key);
    Module module = read_sectioned_module(std::move(lines), context);
    if (is_broken_yaml)
        module.view.ignored.insert(module.view.ignored.begin(),
                                   {1, {}, Reason::Unreadable, document.error().text()});
    return module;
}

}  // namespace torvale::mitm
