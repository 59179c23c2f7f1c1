#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "options/section_reader.h"

namespace torvale {

// Names that are to be treated unlike others, as `build_domain_list` takes them. A pattern that no
// name can meet is no reason to go without the whole profile: it is left out with a warning.
std::vector<std::string> read_name_list(SectionReader& reader, std::string_view key);

}  // namespace torvale
