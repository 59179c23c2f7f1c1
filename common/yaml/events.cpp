#include "yaml/events.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <new>

#include "yaml/document.h"

namespace torvale {
namespace {

uint32_t line_number(size_t lines_above) {
    constexpr size_t kMax = std::numeric_limits<uint32_t>::max();
    return static_cast<uint32_t>(std::min(lines_above, kMax - 1) + 1);
}

}  // namespace

void refuse_yaml(std::string_view what, uint32_t line) {
    throw TextFault(fmt::format("yaml: line {}: {}", line, what), line);
}

YamlParser::YamlParser(std::string_view text) {
    if (!yaml_parser_initialize(&state)) throw std::bad_alloc();
    yaml_parser_set_input_string(&state, reinterpret_cast<const unsigned char*>(text.data()),
                                 text.size());
    yaml_parser_set_encoding(&state, YAML_UTF8_ENCODING);
}

YamlParser::~YamlParser() {
    yaml_parser_delete(&state);
}

YamlEvents::~YamlEvents() {
    yaml_event_delete(&event_);
}

const yaml_event_t& YamlEvents::next() {
    yaml_event_delete(&event_);
    const yaml_parser_t& parser = parser_.state;
    if (yaml_parser_parse(&parser_.state, &event_)) return event_;
    if (parser.error == YAML_MEMORY_ERROR) throw std::bad_alloc();

    // A wrong character has an offset instead of a line.
    size_t lines_above = parser.problem_mark.line;
    if (parser.error == YAML_READER_ERROR) {
        const auto seen = text_.substr(0, parser.problem_offset);
        lines_above = static_cast<size_t>(std::ranges::count(seen, '\n'));
    }
    refuse_yaml(parser.problem ? parser.problem : "syntax error", line_number(lines_above));
}

uint32_t YamlEvents::line() const {
    return line_number(event_.start_mark.line);
}

}  // namespace torvale
