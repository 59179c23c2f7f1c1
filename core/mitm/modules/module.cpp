#include "mitm/modules/module.h"

#include <algorithm>

#include "base/utf8.h"
#include "mitm/modules/arguments.h"
#include "mitm/modules/formats.h"
#include "mitm/modules/splitting.h"

namespace torvale::mitm {

ModuleContext context_of(const ModuleSpec& spec, std::string language) {
    ModuleContext context{.attachments = spec.attachments, .language = std::move(language)};
    for (const auto& [name, value] : spec.arguments)
        context.arguments[name] = to_text(value);
    return context;
}

Module read_module(std::string_view text, const ModuleContext& context) {
    text = skip_byte_order_mark(text);
    std::vector<std::string_view> lines = split_lines(text);
    // Lists in YAML may have lines of their own, too.
    const bool has_sections = std::ranges::any_of(lines, [](std::string_view line) {
        return line.starts_with('[') && line.ends_with(']') &&
               line.find_first_of("\"',") == line.npos;
    });
    if (!has_sections) {
        const auto document = load_yaml_file(text, YamlUse::Module);
        const auto is_there = [&](const char* key) { return document->root.find(key) != nullptr; };
        constexpr const char* kKeys[] = {
            "http", "script-providers", "cron", "rules", "tiles", "dns", "hosts"};
        if (document && std::ranges::any_of(kKeys, is_there))
            return read_yaml_module(*document, std::move(lines), context);
    }
    return read_sectioned_module(std::move(lines), context);
}

}  // namespace torvale::mitm
