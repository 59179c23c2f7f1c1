#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ipc/mitm_modules.h"
#include "mitm/rules/section.h"

namespace torvale::mitm {

// What people add to their profile in one piece: rules for intercepted connections, routing rules,
// settings. Modules are written for several programs and come from the web; whatever can't be taken
// is left out, with a note in `view.ignored`.
struct Module {
    ipc::MitmModuleView view;  // `issues` and `views` are for whoever tries the rules

    Section section;                           // positions are lines of the module's text
    std::vector<Entry<HostList>> first_hosts;  // stand before those of the profile
    std::vector<Entry<HostList>> force_http_hosts;

    bool is_on() const { return !view.off; }
};

struct ModuleContext {
    std::map<std::string, std::string> arguments;    // what the user chose
    std::map<std::string, std::string> attachments;  // paths of files, by the names it uses
    std::string language;
};

ModuleContext context_of(const ModuleSpec& spec, std::string language);

// Takes a few milliseconds for every thousand lines.
Module read_module(std::string_view text, const ModuleContext& context);

}  // namespace torvale::mitm
