#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "mitm/modules/arguments.h"
#include "mitm/modules/copy_limit.h"
#include "mitm/modules/list_values.h"
#include "mitm/modules/module.h"
#include "mitm/modules/refusal.h"

namespace torvale::mitm {

using Record = std::variant<UrlRewrite, HeaderRewrite, BodyRewrite, Mock, Script>;
using ResourceKind = ipc::MitmResourceKind;

// A module that is being read. All readers of lines put what they find into it. Lines count from 1.
class ModuleBuilder {
  public:
    ModuleBuilder(std::vector<std::string_view> lines, const ModuleContext& context)
        : arguments(context.arguments), lines_(std::move(lines)), context_(context) {}

    void note(uint32_t line, Refusal refusal);
    template <class T>
    void note_unless(const Taken<T>& taken, uint32_t line) {
        if (!taken) note(line, taken.error());
    }

    // Rules that name a file are left out, with a note, when there is none.
    void add(Record record, uint32_t line);

    // What is wrong with a rule stays in the list, for those who report on it.
    template <class T>
    void add_parsed(std::vector<Entry<Parsed<T>>>& rules, Parsed<T> rule, uint32_t line) {
        if (rule)
            add(std::move(*rule), line);
        else
            put(rules, std::move(rule), line);
    }

    // Puts an entry into a list as it is.
    template <class T>
    void put(std::vector<Entry<T>>& entries, T value, uint32_t line) {
        entries.push_back({text_at(line), std::move(value), line, {}});
    }

    // A URL, which is then one of the module's resources, or the path of an attachment.
    std::optional<std::string> resolve(std::string_view reference, ResourceKind kind,
                                       uint32_t line);
    const std::string* find_attachment(std::string_view name) const;

    void declare_script(uint32_t line) { module.view.declared_scripts.push_back(line); }
    void skip_verification(uint32_t line) { skip_verify_line_ = line; }

    // A host without values of its own loses those that it had.
    void set_host(std::string_view host, std::vector<std::string> values, uint32_t line);
    void set_host_server(std::string_view host, std::string server);

    // Empty once long lines have been copied too often: much may stand in one.
    std::string text_at(uint32_t line);

    Module finish() &&;

    Module module;
    Arguments arguments;
    ListEdits plain_nameserver, encrypted_nameserver;
    ListEdits fake_ip_filter, excluded_routes, bypass_domain;
    ListMode plain_lists = ListMode::Plain;

  private:
    void finish_verification();
    void finish_nameservers();

    std::vector<std::string_view> lines_;
    const ModuleContext& context_;
    std::multimap<uint32_t, ipc::MitmModuleIgnored> notes_;  // by line
    std::map<std::string, size_t, std::less<>> resources_;   // positions, by URL
    std::map<std::string, size_t, std::less<>> hosts_;
    std::map<std::string, size_t, std::less<>> host_servers_;
    std::optional<uint32_t> skip_verify_line_;
    CopyLimit copies_;  // for the texts of lines
};

}  // namespace torvale::mitm
