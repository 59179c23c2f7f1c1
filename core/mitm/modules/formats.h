#pragma once

#include <string_view>
#include <vector>

#include "mitm/modules/module.h"
#include "yaml/document.h"

// The two ways in which modules are written.
namespace torvale::mitm {

// Lines under headers such as [Rewrite].
Module read_sectioned_module(std::vector<std::string_view> lines, const ModuleContext& context);

Module read_yaml_module(const YamlDocument& document, std::vector<std::string_view> lines,
                        const ModuleContext& context);

}  // namespace torvale::mitm
