#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/unless_empty.h"
#include "mitm/modules/builder.h"
#include "mitm/modules/formats.h"
#include "mitm/modules/rule_lines.h"
#include "mitm/modules/setting_lines.h"
#include "mitm/modules/yaml_http.h"
#include "mitm/rules/line_fields.h"

namespace torvale::mitm {
namespace {

using Kind = ipc::MitmArgumentKind;

std::vector<std::string> texts_of(const YamlValue& value) {
    std::vector<std::string> texts;
    if (!value.sequence()) return {to_text(value)};
    for (const YamlValue& item : *value.sequence())
        texts.push_back(to_text(item));
    return texts;
}

Argument read_argument(const std::string& name, const YamlMapping& declared, uint32_t line) {
    Argument argument{.name = name,
                      .default_value = text_at(declared, "default"),
                      .label = unless_empty(text_at(declared, "title")),
                      .desc = unless_empty(text_at(declared, "description")),
                      .line = line};
    std::vector<YamlValue> options;
    if (const YamlValue* list = declared.find("options"); list && list->sequence())
        for (const YamlValue& item : *list->sequence()) {
            const YamlValue* value = item.mapping() ? item.mapping()->find("value") : nullptr;
            options.push_back(value ? *value : item);
        }
    const auto is_whole = [](const YamlValue& value) {
        return std::holds_alternative<uint64_t>(value.content()) ||
               std::holds_alternative<int64_t>(value.content());
    };
    argument.number = text_at(declared, "value-type") == "integer" ||
                      (!options.empty() && std::ranges::all_of(options, is_whole));
    const std::string type = text_at(declared, "type");
    if (type == "switch") {
        argument.kind = Kind::Switch();
        const YamlValue* value = declared.find("default");
        if (!value || value->is_null()) argument.default_value = "false";
    } else if (type == "select") {
        Kind::Select select;
        for (const YamlValue& option : options)
            select.options.push_back(to_text(option));
        argument.kind = std::move(select);
    }
    return argument;
}

class YamlReader {
  public:
    YamlReader(const YamlDocument& document, const std::vector<std::string_view>& lines,
               const ModuleContext& context)
        : document_(document), lines_(lines), module_(lines, context), rules_(module_) {}

    Module run() && {
        module_.module.view.format = "stash";
        read_metadata();
        const YamlMapping root = expand();
        if (const YamlMapping* providers = mapping_at(root, "rule-providers"))
            for (const auto& [name, provider] : *providers) {
                const uint32_t line = line_of(document_, "rule-providers." + name);
                module_.note_unless(read_provider(name, provider, line), line);
            }
        const YamlMapping* scripts = mapping_at(root, "script-providers");
        for (const auto& [key, value] : root)
            read(key, value, scripts ? *scripts : YamlMapping());
        Module module = std::move(module_).finish();
        std::ranges::sort(module.view.declared_scripts);
        std::ranges::sort(module.view.network.lines);
        return module;
    }

  private:
    static const YamlMapping* mapping_at(const YamlMapping& root, std::string_view key) {
        const YamlValue* value = root.find(key);
        return value ? value->mapping() : nullptr;
    }

    void read_metadata() {
        const auto text = [&](std::string_view key) {
            return unless_empty(std::string(trim(text_at(document_.root, key))));
        };
        ipc::MitmModuleMeta& meta = module_.module.view.meta;
        meta.name = text("name");
        meta.desc = text("desc");
        meta.author = text("author");
        meta.icon = text("icon");
        meta.homepage = text("homepage");
        meta.category = text("category");
        if (const YamlMapping* arguments = mapping_at(document_.root, "arguments"))
            for (const auto& [name, declared] : *arguments)
                if (declared.mapping())
                    module_.arguments.declare(read_argument(
                        name, *declared.mapping(), line_of(document_, "arguments." + name)));
    }

    // The document with values in place of arguments, and without what is only about the module.
    YamlMapping expand() {
        YamlMapping root;
        for (const auto& [key, value] : document_.root) {
            if (is_one_of(key, {"name", "desc", "icon", "category", "author", "homepage", "openUrl",
                                "manual", "date", "version"}))
                continue;
            auto expanded = module_.arguments.expand(value);
            if (expanded)
                root.add(key, std::move(*expanded));
            else
                module_.note(line_of(document_, key), expanded.error());
        }
        return root;
    }

    void read(const std::string& key, const YamlValue& value, const YamlMapping& scripts) {
        const uint32_t line = line_of(document_, key);
        const YamlMapping* mapping = value.mapping();
        if (key == "http" && mapping) {
            read_yaml_http(module_, *mapping, scripts, document_);
        } else if (key == "cron" && mapping) {
            read_cron(*mapping, scripts);
        } else if (key == "rules" && value.sequence()) {
            for (size_t i = 0; i < value.sequence()->size(); ++i) {
                const uint32_t item = line_of_item(document_, key, i);
                module_.note_unless(rules_.read(to_text((*value.sequence())[i]), item), item);
            }
        } else if (key == "hosts" && mapping) {
            for (const auto& [host, addresses] : *mapping) {
                const uint32_t item = line_of(document_, "hosts." + host);
                module_.note_unless(
                    read_host_line(
                        module_, fmt::format("{} = {}", host, fmt::join(texts_of(addresses), ", ")),
                        item),
                    item);
            }
        } else if (key == "dns" && mapping) {
            for (const auto& [name, setting] : *mapping) {
                const uint32_t item = line_of(document_, "dns." + name);
                module_.note_unless(read_dns(name, setting, item), item);
            }
        } else if (key == "tiles") {
            module_.note(line, {Reason::AppOnly});
        } else if (is_one_of(key, {"proxies", "proxy-groups", "proxy-providers"})) {
            module_.note(line, {Reason::Proxies});
        } else if (!is_one_of(key, {"arguments", "arguments-version", "rule-providers",
                                    "script-providers"})) {
            module_.note(line, {Reason::Section, key});
        }
    }

    void read_cron(const YamlMapping& cron, const YamlMapping& scripts) {
        for (const auto& [key, value] : cron) {
            const std::string path = "cron." + key;
            if (key != "script" || !value.sequence()) {
                module_.note(line_of(document_, path), {Reason::Setting, path});
                continue;
            }
            for (size_t i = 0; i < value.sequence()->size(); ++i) {
                const uint32_t line = line_of_item(document_, path, i);
                module_.note_unless(read_yaml_script(module_, YamlScript::Cron,
                                                     (*value.sequence())[i], scripts, line),
                                    line);
            }
        }
    }

    // Comments on the key's own line tell where its list goes.
    ipc::MitmListEdit to_edit(std::vector<std::string> items, uint32_t line) const {
        const std::string_view source = line <= lines_.size() ? lines_[line - 1] : "";
        ipc::MitmListEdit edit{.replace = source.contains("#!replace")};
        (!edit.replace && source.contains("#!append") ? edit.after : edit.before) =
            std::move(items);
        return edit;
    }

    Taken<> read_dns(std::string_view key, const YamlValue& value, uint32_t line) {
        ipc::MitmModuleNetwork& network = module_.module.view.network;
        if (is_one_of(key, {"nameserver", "default-nameserver"}) && !value.mapping()) {
            auto edit = to_edit(TRY(normalize_all(texts_of(value), normalize_dns_server)), line);
            (key == "nameserver" ? network.nameserver : network.default_nameserver) =
                std::move(edit);
        } else if (key == "fake-ip-filter" && !value.mapping()) {
            network.fake_ip_filter = to_edit(texts_of(value), line);
        } else if (key == "nameserver-policy" && value.mapping()) {
            for (const auto& [domain, servers] : *value.mapping())
                network.nameserver_policy.push_back(
                    {domain, TRY(normalize_all(texts_of(servers), normalize_dns_server)), line});
        } else {
            return refuse(Reason::Setting, fmt::format("dns.{}", key));
        }
        network.lines.push_back(line);
        return {};
    }

    Taken<> read_provider(const std::string& name, const YamlValue& value, uint32_t line) {
        const YamlMapping mapping = value.mapping() ? *value.mapping() : YamlMapping();
        const std::string behavior = text_at(mapping, "behavior");
        if (!is_one_of(behavior, {"domain", "ipcidr", "classical"}))
            return refuse(Reason::RuleType, "behavior " + behavior);
        const std::string format = unless_empty(text_at(mapping, "format")).value_or("yaml");
        if (!is_one_of(format, {"yaml", "text", "ors"}) ||
            (behavior == "classical" && format == "ors"))
            return refuse(Reason::RuleType, "format " + format);

        RuleReader::Provider provider{.kind = {behavior, format}};
        const std::string type = text_at(mapping, "type");
        if (is_one_of(type, {"", "http"})) {
            const std::string url = text_at(mapping, "url");
            if (url.empty()) return refuse(Reason::RuleType, "an http provider needs a url");
            ipc::MitmRuleSetSource::Url source{url};
            if (const YamlValue* interval = mapping.find("interval"))
                if (const auto* seconds = std::get_if<uint64_t>(&interval->content()))
                    source.interval = *seconds;
            provider.source = std::move(source);
            provider.key = behavior == "classical" && format == "text"
                               ? url
                               : fmt::format("{}/{}:{}", behavior, format, url);
        } else if (type == "inline") {
            const YamlValue* payload = mapping.find("payload");
            if (!payload || !payload->sequence())
                return refuse(Reason::RuleType, "an inline provider needs a payload");
            ipc::MitmRuleSetSource::Inline source;
            for (const YamlValue& item : *payload->sequence())
                source.rules.push_back({line, TRY(read_member(to_text(item), behavior))});
            provider.source = std::move(source);
            provider.key = "stash:" + name;
        } else {
            return refuse(Reason::RuleType, "type " + type);
        }
        rules_.add_provider(name, std::move(provider));
        return {};
    }

    static Taken<std::string> read_member(std::string text, std::string_view behavior) {
        if (behavior == "domain") return text;
        if (behavior == "ipcidr") {
            if (!normalize_network(text)) return refuse(Reason::RuleType, "CIDR " + text);
            return text;
        }
        auto rule = read_rule_of_set(text);
        if (!rule) return refuse(Reason::RuleType, rule.error().detail.value_or(text));
        return rule;
    }

    const YamlDocument& document_;
    const std::vector<std::string_view>& lines_;
    ModuleBuilder module_;
    RuleReader rules_;
};

}  // namespace

Module read_yaml_module(const YamlDocument& document, std::vector<std::string_view> lines,
                        const ModuleContext& context) {
    return YamlReader(document, lines, context).run();
}

}  // namespace torvale::mitm
