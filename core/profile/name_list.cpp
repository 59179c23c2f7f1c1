#include "profile/name_list.h"

#include <fmt/format.h>

#include "base/domain_text.h"
#include "rules/domain_list.h"

namespace torvale {

std::vector<std::string> read_name_list(SectionReader& reader, std::string_view key) {
    std::vector<std::string> entries = reader.texts(key);
    size_t index = 0;
    std::erase_if(entries, [&](const std::string& entry) {
        const std::string place = fmt::format("{}[{}]", key, index++);
        if (names_lists(entry)) return false;
        const auto pattern = read_domain_pattern(entry);
        if (!pattern)
            reader.note(kNotApplied, place, pattern.error().text(), ProfileWarning::Level::Warning);
        return !pattern;
    });
    return entries;
}

}  // namespace torvale
