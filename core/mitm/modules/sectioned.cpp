#include <algorithm>
#include <optional>

#include "base/text.h"
#include "mitm/modules/builder.h"
#include "mitm/modules/formats.h"
#include "mitm/modules/local_line.h"
#include "mitm/modules/module_script.h"
#include "mitm/modules/requirement.h"
#include "mitm/modules/rewrite_line.h"
#include "mitm/modules/rule_lines.h"
#include "mitm/modules/setting_lines.h"
#include "mitm/modules/splitting.h"
#include "mitm/modules/statement.h"
#include "mitm/rules/lines.h"

namespace torvale::mitm {
namespace {

constexpr std::string_view kRuleSet = "ruleset ";
constexpr std::string_view kRequirement = "REQUIREMENT";

bool is_comment(std::string_view line) {
    return line.starts_with('#') || line.starts_with(';') || line.starts_with("//");
}

std::optional<std::string_view> header_of(std::string_view line) {
    if (!line.starts_with('[') || line.find(']') != line.size() - 1) return {};
    return trim(line.substr(1, line.size() - 2));
}

// What a line may ask for: that an expression holds, or to be on another system.
struct Guard {
    std::string_view line;  // without the guard
    std::optional<std::string_view> requirement;
    bool is_elsewhere = false;
};

// CONDITION or "CONDITION", and what follows.
std::pair<std::string_view, std::string_view> take_condition(std::string_view text) {
    if (text.starts_with('"'))
        if (const size_t close = text.find('"', 1); close != text.npos)
            return {text.substr(1, close - 1), text.substr(close + 1)};
    const size_t end = std::min(text.find_first_of(" \t"), text.size());
    return {text.substr(0, end), text.substr(end)};
}

bool starts_with_blank(std::string_view text) {
    return text.starts_with(' ') || text.starts_with('\t');
}

Guard find_guard(std::string_view line) {
    if (line.starts_with("#!REQUIREMENT")) {
        const std::string_view text = line.substr(2 + kRequirement.size());
        const auto [condition, rest] = take_condition(trim(text));
        if (starts_with_blank(text) && starts_with_blank(rest)) return {trim(rest), condition};
        return {line};
    }
    for (size_t at = line.find('!'); at != line.npos; at = line.find('!', at + 1)) {
        std::string_view before = line.substr(0, at), after = line.substr(at + 1);
        if (before.ends_with('#'))
            before.remove_suffix(1);
        else if (before.ends_with("//"))
            before.remove_suffix(2);
        else
            continue;
        if (!before.ends_with(' ') && !before.ends_with('\t')) continue;
        if (is_one_of(after, {"MACOS-ONLY", "TVOS-ONLY", "IOS-ONLY"}))
            return {.line = trim(before), .is_elsewhere = true};
        if (!after.starts_with(kRequirement)) continue;
        after.remove_prefix(kRequirement.size());
        const auto [condition, rest] = take_condition(trim(after));
        if (starts_with_blank(after) && rest.empty()) return {trim(before), condition};
    }
    return {line};
}

class SectionedReader {
  public:
    SectionedReader(const std::vector<std::string_view>& lines, const ModuleContext& context)
        : lines_(lines), context_(context), module_(lines, context), rules_(module_) {}

    Module run() && {
        collect();
        name_.clear();
        for (size_t i = 0; i < lines_.size(); ++i)
            module_.note_unless(read(lines_[i], uint32_t(i + 1)), uint32_t(i + 1));
        module_.module.view.format = format_;
        return std::move(module_).finish();
    }

  private:
    // What all other lines depend on: the format, arguments and the names of sets.
    void collect() {
        std::string tag;
        bool has_header = false;
        for (size_t i = 0; i < lines_.size(); ++i) {
            const std::string_view line = lines_[i];
            const uint32_t number = uint32_t(i + 1);
            if (const auto header = header_of(line)) {
                has_header = true;
                enter(*header);
                if (name_.starts_with(kRuleSet)) rules_.add_section(std::string(set_name()));
                if (is_one_of(name_, {"rewrite", "argument", "remote rule", "plugin"}))
                    format_ = "loon";
                if (is_one_of(name_, {"rewrite_local", "filter_local", "task_local",
                                      "rewrite_remote", "filter_remote", "server_remote"}))
                    format_ = "quantumult-x";
            } else if (line.starts_with("#!")) {
                read_metadata(line.substr(2), number, tag);
            } else if (line.empty() || is_comment(line)) {
                continue;
            } else if (name_ == "argument") {
                module_.note_unless(module_.arguments.declare(line, number), number);
            } else if (!has_header && classify_local_line(line)) {
                format_ = "quantumult-x";
            }
        }
        if (format_ == "loon") module_.plain_lists = ListMode::Append;
        auto& category = module_.module.view.meta.category;
        if (format_ == "loon" && !category && !tag.empty()) category = std::move(tag);
    }

    void enter(std::string_view header) {
        written_name_ = header;
        name_ = to_lower(header);
    }
    std::string_view set_name() const { return trim(written_name_.substr(kRuleSet.size())); }

    void read_metadata(std::string_view line, uint32_t number, std::string& tag) {
        const auto setting = split_setting(line);
        if (!setting) return;
        const auto& [key, written] = *setting;
        std::string value;
        for (size_t i = 0; i < written.size(); ++i) {
            const bool is_break = written.substr(i).starts_with("\\n");
            value += is_break ? '\n' : written[i];
            i += is_break;
        }
        value = trim(value);
        if (value.empty()) return;
        if (key == "arguments") return module_.arguments.declare_short(value, number);
        ipc::MitmModuleMeta& meta = module_.module.view.meta;
        const std::pair<std::string_view, std::optional<std::string>*> fields[] = {
            {"name", &meta.name},
            {"desc", &meta.desc},
            {"icon", &meta.icon},
            {"author", &meta.author},
            {"system", &meta.system},
            {"homepage", &meta.homepage},
            {"category", &meta.category},
            {"requirement", &meta.requirement},
            {"arguments-desc", &meta.arguments_desc}};
        for (const auto& [name, field] : fields)
            if (name == key && !*field) *field = value;
        if (key == "tag" && tag.empty()) tag = std::move(value);
    }

    Taken<> read(std::string_view whole, uint32_t number) {
        if (whole.empty() || (is_comment(whole) && !whole.starts_with("#!REQUIREMENT"))) return {};
        if (const auto header = header_of(whole)) {
            enter(*header);
            return {};
        }
        const Guard guard = find_guard(whole);
        const std::string_view line = guard.line;
        if (line.empty() || is_comment(line)) return {};
        if (guard.is_elsewhere) return refuse(Reason::Requirement);
        if (guard.requirement)
            if (const auto off = test_requirement(*guard.requirement, context_.language))
                return refuse(*off == ipc::MitmOffReason::Requirement
                                  ? Reason::Requirement
                                  : Reason::RequirementUnreadable);
        if (name_.empty()) return read_outside(line, number);
        if (name_ == "argument") return {};

        const bool has_call = is_statement(line) && line.contains("script(");
        if (has_call || (name_ == "script" && declares_script(line)))
            module_.declare_script(number);
        if (is_statement(line) && is_one_of(name_, {"rewrite", "script"}))
            return read_statement(module_, line, number);
        const std::string expanded = TRY(module_.arguments.expand(line, format_ == "loon"));
        const std::string_view text = trim(expanded);
        if (text.empty() || is_comment(text)) return {};
        return dispatch(text, line, number);
    }

    Taken<> read_outside(std::string_view line, uint32_t number) {
        const auto kind = classify_local_line(line);
        if (kind) return read_local_line(module_, rules_, *kind, line, number);
        return refuse(format_ == "quantumult-x" ? Reason::Unreadable : Reason::Section);
    }

    Taken<> dispatch(std::string_view line, std::string_view written, uint32_t number) {
        Section& section = module_.module.section;
        if (name_ == "host") return read_host_line(module_, line, number);
        if (name_ == "rule") return rules_.read(line, number);
        if (name_ == "mitm") return read_mitm_line(module_, line, number);
        if (name_ == "script") return read_script_line(module_, line, written, number);
        if (name_ == "general") return read_general_line(module_, line, number);
        if (name_ == "rewrite") return read_rewrite_line(module_, line, number);
        if (name_ == "url rewrite") {
            if (line.contains("{{{GATEWAY_ADDRESS}}}")) return refuse(Reason::RuntimeValue);
            module_.add_parsed(section.url_rewrite, read_url_rewrite(line), number);
        } else if (name_ == "header rewrite") {
            module_.add_parsed(section.header_rewrite, read_header_rewrite(line), number);
        } else if (name_ == "body rewrite") {
            module_.add_parsed(section.body_rewrite, read_body_rewrite(line), number);
        } else if (name_ == "map local") {
            module_.add_parsed(section.map_local, read_mock(line, Mock::Use::Answer), number);
        } else if (name_ == "remote rule") {
            return rules_.read_remote(line, number);
        } else if (name_ == "ip rewrite") {
            return read_ip_rewrite(line, number);
        } else if (is_one_of(name_, {"rewrite_local", "filter_local", "task_local"})) {
            const auto kind = classify_local_line(line);
            if (!kind || *kind == LocalLine::Setting) return refuse(Reason::Unreadable);
            return read_local_line(module_, rules_, *kind, line, number);
        } else if (name_.starts_with(kRuleSet)) {
            return rules_.read_member(set_name(), line, number);
        } else {
            return refuse_section();
        }
        return {};
    }

    // ADDRESS = reject|drop
    Taken<> read_ip_rewrite(std::string_view line, uint32_t number) {
        const auto parts = split_once(line, "=");
        const std::string action = parts ? to_lower(trim(parts->second)) : "";
        if (action == "reflect") return refuse(Reason::Reflect);
        const auto network = parts ? normalize_network(parts->first) : std::nullopt;
        if (!network || !is_one_of(action, {"reject", "drop"}))
            return unreadable("expected address = action");
        const std::string type = network->contains(':') ? "IP-CIDR6," : "IP-CIDR,";
        return rules_.read(type + *network + (action == "drop" ? ",REJECT-DROP" : ",REJECT"),
                           number);
    }

    Taken<> refuse_section() const {
        if (is_one_of(name_, {"proxy", "proxy group", "proxy-groups", "proxies", "policy",
                              "server_local"}))
            return refuse(Reason::Proxies);
        const bool is_of_app =
            is_one_of(name_, {"panel", "ponte", "dhcp", "ssid setting", "mtproto", "snell server",
                              "replica", "tiles", "keystore", "wireguard", "http_backend"}) ||
            name_.starts_with("wireguard ") || name_.starts_with("tailscale ");
        if (is_of_app) return refuse(Reason::AppOnly);
        return refuse(Reason::Section, std::string(written_name_));
    }

    const std::vector<std::string_view>& lines_;
    const ModuleContext& context_;
    ModuleBuilder module_;
    RuleReader rules_;
    std::string format_ = "surge";
    std::string name_;  // of the section, in lower case
    std::string_view written_name_;
};

}  // namespace

Module read_sectioned_module(std::vector<std::string_view> lines, const ModuleContext& context) {
    return SectionedReader(lines, context).run();
}

}  // namespace torvale::mitm
