#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mitm/modules/copy_limit.h"
#include "mitm/modules/refusal.h"
#include "yaml/value.h"

namespace torvale::mitm {

using Argument = ipc::MitmModuleArgument;

// The arguments that a module declares, with the values that the user chose.
class Arguments {
  public:
    explicit Arguments(const std::map<std::string, std::string>& given) : given_(&given) {}

    // "name = input|select|switch, value, ..., tag=..., desc=..., type=..."
    Taken<> declare(std::string_view line, uint32_t number);
    void declare_short(std::string_view list, uint32_t number);  // "name, name:default"
    void declare(Argument argument);

    const std::vector<Argument>& declared() const { return declared_; }
    const Argument* find(std::string_view name) const;

    const std::string& text_of(const Argument& argument) const;
    Taken<std::optional<YamlValue>> value_of(const Argument& argument) const;  // absent: none

    // What stands for "${name}" in a statement.
    Taken<YamlValue> value_of(std::string_view name) const;

    // The line with values in place of {{{name}}} and, with `braces`, of {name} and ${name}. Values
    // are put in as they are.
    Taken<std::string> expand(std::string_view line, bool braces) const;

    // The same for ${args.name} in all texts of a YAML value.
    Taken<YamlValue> expand(const YamlValue& value) const;

    // Whoever copies values, or other texts again and again, asks here. Refuses when all that is
    // copied makes the module far too long.
    Taken<> allow_copy(size_t size) const;

  private:
    Taken<YamlValue> expand_text(const std::string& text) const;
    Taken<> put(std::string& text, std::string_view value) const;

    const std::map<std::string, std::string>* given_;
    std::vector<Argument> declared_;
    std::map<std::string, size_t, std::less<>> first_;  // of each name
    mutable CopyLimit copies_;
};

// A text as it is, nothing for null, and anything else as JSON.
std::string to_text(const YamlValue& value);
std::string text_at(const YamlMapping& mapping, std::string_view key);  // empty: no such key

}  // namespace torvale::mitm
