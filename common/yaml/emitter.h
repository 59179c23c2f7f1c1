#pragma once

#include <string>

#include "yaml/value.h"

namespace torvale {

// A document in block style. Texts that could be read as something else stand in quotes, so that it
// reads back the same.
std::string write_yaml(const YamlMapping& root);

}  // namespace torvale
