#pragma once

#include "mitm/modules/builder.h"
#include "yaml/document.h"

// The parts of a YAML module that are about intercepted connections.
namespace torvale::mitm {

// Where things of the document stand; lines that it doesn't know count as the first.
uint32_t line_of(const YamlDocument& document, std::string_view path);
uint32_t line_of_item(const YamlDocument& document, std::string_view path, size_t index);

void read_yaml_http(ModuleBuilder& module, const YamlMapping& http, const YamlMapping& scripts,
                    const YamlDocument& document);

// An item of `http.script` or, with times, of `cron.script`. `scripts` says where they come from.
enum class YamlScript : uint8_t { Http, Cron };
Taken<> read_yaml_script(ModuleBuilder& module, YamlScript kind, const YamlValue& item,
                         const YamlMapping& scripts, uint32_t line);

}  // namespace torvale::mitm
