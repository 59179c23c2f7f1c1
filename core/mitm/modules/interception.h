#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "ipc/mitm_modules.h"
#include "mitm/modules/module.h"
#include "options/warning.h"

namespace torvale::mitm {

// One entry of the profile's list of modules.
struct ListedModule {
    using Problem =
        std::variant<ipc::MitmModuleProblem::Duplicate, ipc::MitmModuleProblem::Unreadable>;

    std::string name;
    bool is_enabled = true;
    std::optional<Problem> problem;  // then the module is empty
    Module module;
    std::vector<ipc::MitmRefusedRule> refused_rules;  // that the profile had no use for

    bool is_active() const { return is_enabled && !problem && module.is_on(); }
    std::string label() const;  // for people: also what the module calls itself

    // That a line is left out which would cost the whole profile; 0: which one isn't known.
    ProfileWarning warn_of_line(uint32_t line, std::string_view why) const;
};

// What a profile says about intercepted connections, with its modules.
struct Interception {
    Section section;  // the profile's own rules
    std::vector<ListedModule> modules;
    std::map<std::string, std::string> policies;  // of modules, and what the profile calls them

    // Calls `see` with each script of the section and of active modules.
    template <class F>
    void for_each_script(F&& see) const {
        const auto see_all = [&](const Section& rules) {
            for (const auto& entry : rules.script)
                if (entry.value) see(*entry.value);
        };
        see_all(section);
        for (const ListedModule& listed : modules)
            if (listed.is_active()) see_all(listed.module.section);
    }
};

// The texts of the files that modules are read from, by the paths that the profile names.
using ModuleTexts = std::map<std::string, Result<std::string>>;

std::vector<ListedModule> read_modules(const ModuleSettings& settings, const ModuleTexts& texts);

// The profile's rules with those of active modules behind them, each with its module's label: all
// that interception is built from. The profile's own hosts come before those of modules, except
// where a module wants to be first.
Section join_rules(const Interception& interception);

}  // namespace torvale::mitm
